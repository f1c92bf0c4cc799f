/*
 * Draws one page of the narrow window's menu, with a header and a scrolling list, and the rows in
 * it. Pages lie on top of one another; those beneath are inert, and whichever comes to the top
 * takes the focus. Going back and closing are left to the caller through callbacks.
 */
import { cn, IconButton } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { Check, ChevronLeft, ChevronRight, ExternalLink, X } from 'lucide-react';
import { useEffect, useRef, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

const AFFORDANCES = { chevron: ChevronRight, external: ExternalLink, check: Check };

export type MobileMenuItemAffordance = keyof typeof AFFORDANCES;

interface MobileMenuItemProps {
  icon?: ReactNode;
  label: string;
  affordance?: MobileMenuItemAffordance;
  onClick: () => void;
}

export function MobileMenuItem({ icon, label, affordance, onClick }: MobileMenuItemProps) {
  // Undefined without an affordance, and then no mark is drawn. Only 'check' also sets
  // aria-current, which tells assistive technology that the row is the current one.
  const Mark = affordance && AFFORDANCES[affordance];
  return (
    <button
      type="button"
      aria-current={affordance === 'check' || undefined}
      className="active:bg-fill-2 text-md flex min-h-12 w-full items-center gap-3 px-4 text-left -outline-offset-2"
      onClick={onClick}
    >
      {icon}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      {Mark && <Mark className="text-faint size-4" />}
    </button>
  );
}

interface MobileMenuPageProps {
  title: string;
  /** Lower pages stay mounted beneath it. */
  isOnTop: boolean;
  /** Absent on the first page. */
  onBack?: () => void;
  onClose: () => void;
  children: ReactNode;
}

export function MobileMenuPage({ title, isOnTop, onBack, onClose, children }: MobileMenuPageProps) {
  const { t } = useTranslation();
  const page = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Runs on mounting and again when the pages above are gone. A page pushed onto another begins
    // its slide outside the right edge, and focusing it without preventScroll could scroll it into
    // view and disturb the movement. The tabIndex of -1 lets the div take focus from code without
    // being a stop for Tab.
    if (isOnTop) takeFocus(page.current, { preventScroll: true });
  }, [isOnTop]);
  // The header's outer columns are equally wide and the title is pinned to the second, so it stays
  // centred on the first page too, which has no back button.
  return (
    <div
      ref={page}
      tabIndex={-1}
      inert={!isOnTop}
      className={cn(
        'bg-paper absolute inset-0 flex flex-col pb-[env(safe-area-inset-bottom)] outline-none',
        onBack && 'transition-[translate] duration-250 ease-out starting:translate-x-full',
      )}
    >
      <header className="border-line grid h-12 shrink-0 grid-cols-[44px_1fr_44px] items-center border-y px-1">
        {onBack && (
          <IconButton
            icon={<ChevronLeft />}
            label={t('common.back')}
            tooltip={false}
            className="size-11"
            onClick={onBack}
          />
        )}
        <h2 className="col-start-2 truncate text-center font-semibold">{title}</h2>
        <IconButton icon={<X />} label={t('common.close')} tooltip={false} className="size-11" onClick={onClose} />
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain py-1">{children}</div>
    </div>
  );
}
