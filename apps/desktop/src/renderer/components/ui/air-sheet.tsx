/*
 * Lays out a dialog with a fixed header above a body that takes the remaining height. The caller
 * owns the open state: the close button and the dialog's own ways of closing both end in onClose,
 * and the sheet goes only when open turns false. On opening, the focus looks for a chosen entry
 * inside the body.
 */
import { cn, IconButton } from '@velto/ui';
import { X } from 'lucide-react';
import { useRef, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { isInReach } from '../../lib/focus/overlays.ts';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from './dialog.tsx';

/** Where there is a list, one begins at its chosen entry, and not at the button that closes the sheet. */
const CHOSEN = '[aria-current=true], [role=option][aria-selected=true]';

interface AirSheetProps {
  open: boolean;
  title: string;
  subtitle?: string;
  /**
   * An svg placed here directly gets its size from the header's classes; one inside a wrapper does
   * not.
   */
  icon?: ReactNode;
  headerActions?: ReactNode;
  /**
   * Must lead to open becoming false, as the sheet keeps no state of its own for that.
   */
  onClose: () => void;
  className?: string;
  /** In place of the padded, scrolling body, for content that scrolls itself. */
  bodyClassName?: string;
  children: ReactNode;
}

/** A large card over the whole window. */
export function AirSheet(props: AirSheetProps) {
  const { open, title, subtitle, icon, headerActions, onClose, className, bodyClassName, children } = props;
  const { t } = useTranslation();
  const body = useRef<HTMLDivElement>(null);
  // Takes the first chosen entry that isInReach accepts. With no body or no such entry it gives
  // undefined, and initialFocus falls back to true, which leaves the place to the dialog.
  const findChosen = () => [...(body.current?.querySelectorAll<HTMLElement>(CHOSEN) ?? [])].find(isInReach);
  return (
    <Dialog keepsInput open={open} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent
        showCloseButton={false}
        initialFocus={() => findChosen() ?? true}
        className={cn('h-[86%] max-w-[860px] gap-0 overflow-hidden p-0', className)}
      >
        <header className="border-line flex shrink-0 items-center gap-2.5 border-b py-3 pr-3 pl-5 [&>svg]:size-4 [&>svg]:shrink-0">
          {icon}
          <div className="min-w-0 flex-1">
            <DialogTitle className="truncate">{title}</DialogTitle>
            {subtitle && <DialogDescription className="truncate text-sm">{subtitle}</DialogDescription>}
          </div>
          {headerActions}
          <IconButton icon={<X />} label={t('common.close')} tooltip={false} onClick={onClose} />
        </header>
        <div ref={body} className={cn('min-h-0 flex-1', bodyClassName ?? 'overflow-y-auto p-5')}>
          {children}
        </div>
      </DialogContent>
    </Dialog>
  );
}
