/*
 * Wraps the Base UI dialog so that typed input isn't lost by accident. `Dialog` owns a ref to the
 * popup and passes it down through a context; `Popup` attaches it and notes typing there. When
 * Base UI wants to close, `Dialog` looks through that ref for a typed form and lets the request
 * pass, drops it or asks first. The remaining parts give title, description and buttons their
 * place and look.
 */
import { Dialog as Base } from '@base-ui/react/dialog';
import { cn, FLOATING_SURFACE, IconButton, POPUP_LAYER, type PartProps, type TriggerElement } from '@velto/ui';
import { giveBackFocus } from '@velto/ui/focus';
import { X } from 'lucide-react';
import {
  createContext,
  useContext,
  useEffect,
  useRef,
  type ComponentProps,
  type ReactNode,
  type RefObject,
} from 'react';
import { useTranslation } from 'react-i18next';
import { reveal } from '../../lib/text/reveal.ts';
import { CHOICE, closeWhenGivenUp, noteTyping, TYPED_FORM } from '../../lib/typed-forms.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { confirmDiscard } from './confirm.ts';

interface DialogProps {
  open: boolean;
  /**
   * Gets false when the dialog wants to close. The caller must then set `open` itself, or the
   * dialog stays.
   */
  onOpenChange: (open: boolean) => void;
  /** What is typed in it stays when it closes. */
  keepsInput?: boolean;
  children: ReactNode;
}

/** Null in a dialog that keeps its input. */
const PopupContext = createContext<RefObject<HTMLDivElement | null> | null>(null);

/** A single line is quickly typed again. */
const isLong = (form: Element): boolean =>
  form.querySelector('textarea, [contenteditable=true]') !== null ||
  form.querySelectorAll(`input:not(${CHOICE})`).length > 1;

/** Loses no form with something typed by accident: a stray click beside it does nothing, and Escape asks first. */
export function Dialog({ open, onOpenChange, keepsInput, children }: DialogProps) {
  // Stays null with `keepsInput`, since `Popup` then gets no ref. No typed form is found in that
  // case, and every way of closing passes at once.
  const popup = useRef<HTMLDivElement>(null);
  // Lets the effect below reach the newest callback without registering again at each render.
  const latest = useLatest(onOpenChange);
  useEffect(() => closeWhenGivenUp(() => popup.current?.querySelector(TYPED_FORM) && latest()(false)), [latest]);
  // Returning without a call to `onOpenChange` keeps the dialog open, because `open` is controlled
  // from outside.
  const change = async (next: boolean, reason: string) => {
    const form = popup.current?.querySelector(TYPED_FORM);
    if (form && reason === 'outside-press') return;
    // The order matters: the question comes up only for Escape in a long typed form. A form with
    // one text field closes at once, one with two asks. The dialog stays open while the answer is
    // awaited.
    if (form && reason === 'escape-key' && isLong(form) && !(await confirmDiscard())) return;
    onOpenChange(next);
  };
  return (
    <Base.Root open={open} onOpenChange={(next, { reason }) => void change(next, reason)}>
      <PopupContext value={keepsInput ? null : popup}>{children}</PopupContext>
    </Base.Root>
  );
}

export const DialogTrigger = ({ children }: { children: TriggerElement }) => <Base.Trigger render={children} />;
export const DialogClose = ({ children }: { children: TriggerElement }) => <Base.Close render={children} />;

function Popup(props: ComponentProps<typeof Base.Popup>) {
  const popup = useContext(PopupContext);
  // The caller's props come last, so an `onInput` of its own would replace `noteTyping`.
  return <Base.Popup ref={popup} finalFocus={giveBackFocus} onInput={popup ? noteTyping : undefined} {...props} />;
}

interface DialogContentProps extends PartProps<typeof Base.Popup> {
  /**
   * True unless given. Without the button, the content should offer its own way out.
   */
  showCloseButton?: boolean;
}

/**
 * The backdrop is also drawn for a dialog within another one, where Base UI would leave it out.
 * Content taller than the window scrolls inside the popup, which keeps 16 px free at each edge.
 */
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
            render={
              <IconButton
                icon={<X />}
                label={t('common.close')}
                tooltip={false}
                className="absolute top-4.5 right-3.5"
              />
            }
          />
        )}
      </Popup>
    </Base.Portal>
  );
}

/**
 * Only plain strings go through `reveal`; elements are shown as they come.
 */
const revealText = (part: ReactNode): ReactNode => (typeof part === 'string' ? reveal(part) : part);

export const DialogTitle = ({ className, children }: { className?: string; children: ReactNode }) => (
  <Base.Title className={cn('text-[15px] leading-6 font-semibold wrap-anywhere', className)}>
    {revealText(children)}
  </Base.Title>
);
export const DialogDescription = ({ className, children }: { className?: string; children: ReactNode }) => (
  <Base.Description className={cn('text-muted wrap-anywhere', className)}>{revealText(children)}</Base.Description>
);

/**
 * The `title` attribute of a div takes only a string, so it is left out to make room for a node.
 */
interface DialogHeaderProps extends Omit<ComponentProps<'div'>, 'title'> {
  title?: ReactNode;
  description?: ReactNode;
}

/**
 * The padding on the right keeps long titles clear of the close button. A dialog without that
 * button can pass `pr-0`.
 */
export const DialogHeader = ({ title, description, className, children, ...props }: DialogHeaderProps) => (
  <div className={cn('flex flex-col gap-1 pr-8 wrap-anywhere', className)} {...props}>
    {title && <DialogTitle>{title}</DialogTitle>}
    {description && <DialogDescription>{description}</DialogDescription>}
    {children}
  </div>
);

/**
 * In a narrow window the buttons are stacked with the last one on top; from `sm` on they stand in
 * a row at the right, in their written order.
 */
export const DialogFooter = ({ className, ...props }: ComponentProps<'div'>) => (
  <div className={cn('mt-1 flex flex-col-reverse gap-2 sm:flex-row sm:justify-end', className)} {...props} />
);
