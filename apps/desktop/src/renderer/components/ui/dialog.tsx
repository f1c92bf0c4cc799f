import { Dialog as Base } from '@base-ui/react/dialog';
import { cn, FLOATING_SURFACE, IconButton, POPUP_LAYER, type PartProps, type TriggerElement } from '@velto/ui';
import { X } from 'lucide-react';
import {
  createContext,
  useContext,
  useRef,
  useState,
  type ComponentProps,
  type FormEvent,
  type ReactNode,
} from 'react';
import { useTranslation } from 'react-i18next';
import { reveal } from '../../lib/text/reveal.ts';

interface DialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** What is typed in it stays when it closes. */
  keepsInput?: boolean;
  children: ReactNode;
}

const TypedFormContext = createContext<{ current: Element | null }>({ current: null });

/** A stray click beside it closes no dialog that holds a form with something typed. */
export function Dialog({ open, onOpenChange, keepsInput, children }: DialogProps) {
  const typedFormRef = useRef<Element>(null);
  return (
    <Base.Root
      open={open}
      onOpenChange={(next, { reason }) => {
        if (keepsInput || reason !== 'outside-press' || !typedFormRef.current?.isConnected) onOpenChange(next);
      }}
    >
      <TypedFormContext value={typedFormRef}>{children}</TypedFormContext>
    </Base.Root>
  );
}

export const DialogTrigger = ({ children }: { children: TriggerElement }) => <Base.Trigger render={children} />;
export const DialogClose = ({ children }: { children: TriggerElement }) => <Base.Close render={children} />;

/** Gives the focus back to where it was. An `autoFocus` inside has taken it before the popup itself can look. */
function Popup(props: ComponentProps<typeof Base.Popup>) {
  const [opener] = useState(() => document.activeElement);
  const typedFormRef = useContext(TypedFormContext);
  const noteTyping = ({ target }: FormEvent) => {
    typedFormRef.current = (target as Element).closest('form');
  };
  const findFinalFocus = () => {
    const now = document.activeElement;
    // What was done in the dialog may have led on to another place.
    if (now && now !== document.body && !now.closest('[data-slot=dialog-content]')) return false;
    return opener instanceof HTMLElement && opener !== document.body && opener.isConnected ? opener : true;
  };
  return <Base.Popup finalFocus={findFinalFocus} onInput={noteTyping} {...props} />;
}

interface DialogContentProps extends PartProps<typeof Base.Popup> {
  showCloseButton?: boolean;
}

export function DialogContent(props: DialogContentProps) {
  const { children, className, showCloseButton = true, ...popup } = props;
  const { t } = useTranslation();
  return (
    <Base.Portal>
      <Base.Backdrop
        forceRender
        data-slot="dialog-overlay"
        // The focus stays where one types.
        onMouseDown={(event) => event.preventDefault()}
        className={cn(POPUP_LAYER, 'fixed inset-0 bg-[rgb(0_0_0/0.24)] dark:bg-[rgb(0_0_0/0.5)]')}
      />
      <Popup
        data-slot="dialog-content"
        {...popup}
        className={cn(
          FLOATING_SURFACE,
          POPUP_LAYER,
          'fixed top-1/2 left-1/2 flex max-h-[calc(100%-32px)] w-[calc(100%-32px)] max-w-[440px] -translate-1/2 flex-col gap-4 overflow-y-auto rounded-xl p-5',
          className,
        )}
      >
        {children}
        {showCloseButton && (
          <Base.Close
            render={<IconButton label={t('common.close')} tooltip={false} className="absolute top-4.5 right-3.5" />}
          >
            <X />
          </Base.Close>
        )}
      </Popup>
    </Base.Portal>
  );
}

export const DialogHeader = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={cn('flex flex-col gap-1 pr-8 wrap-anywhere', className)} {...props} />
);

const revealText = (part: ReactNode): ReactNode => (typeof part === 'string' ? reveal(part) : part);

export const DialogTitle = ({ className, children }: { className?: string; children: ReactNode }) => (
  <Base.Title className={cn('text-[15px] leading-6 font-semibold wrap-anywhere', className)}>
    {revealText(children)}
  </Base.Title>
);
export const DialogDescription = ({ className, children }: { className?: string; children: ReactNode }) => (
  <Base.Description className={cn('text-muted wrap-anywhere', className)}>{revealText(children)}</Base.Description>
);
export const DialogFooter = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={cn('mt-1 flex flex-col-reverse gap-2 sm:flex-row sm:justify-end', className)} {...props} />
);
