import { Dialog } from '@base-ui/react/dialog';
import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { IconButton } from '../widgets/IconButton.tsx';
import { FLOATING_SURFACE, POPUP_LAYER } from '../widgets/surface.ts';

export interface PreviewOverlayProps {
  isOpen: boolean;
  onClose: () => void;
  title: ReactNode;
  /** Stand before the close button. */
  actions?: ReactNode;
  /** Fills its parent instead of floating over the window. */
  embedded?: boolean;
  className?: string;
  children: ReactNode;
}

/** The frame of everything that is opened for a closer look. */
export function PreviewOverlay(props: PreviewOverlayProps) {
  const { isOpen, onClose, title, actions, embedded, className, children } = props;
  const { t } = useTranslation();
  if (!isOpen) return null;
  const Title = embedded ? 'h2' : Dialog.Title;
  const content = (
    <>
      <header className="border-line flex h-12 shrink-0 items-center gap-1 border-b pr-2.5 pl-5">
        <Title className="min-w-0 flex-1 truncate text-[15px] font-semibold">{title}</Title>
        {actions}
        <IconButton label={t('common.close')} tooltip={false} onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <div className="min-h-0 flex-1 overflow-auto">{children}</div>
    </>
  );
  if (embedded) return <section className={cn('bg-paper flex size-full flex-col', className)}>{content}</section>;
  return (
    <Dialog.Root open onOpenChange={(open) => !open && onClose()}>
      <Dialog.Portal>
        <Dialog.Backdrop
          forceRender
          className={cn(POPUP_LAYER, 'fixed inset-0 bg-[rgb(0_0_0/0.24)] dark:bg-[rgb(0_0_0/0.5)]')}
        />
        <Dialog.Popup
          data-slot="dialog-content"
          className={cn(
            FLOATING_SURFACE,
            POPUP_LAYER,
            'fixed top-1/2 left-1/2 flex max-h-[calc(100%-48px)] w-[calc(100%-32px)] max-w-[960px] -translate-1/2 flex-col overflow-hidden rounded-xl',
            className,
          )}
        >
          {content}
        </Dialog.Popup>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
