/*
 * Supplies the floating container, the divider and the menu button that the bar and the corner are
 * built from.
 */
import { cn, FLOATING_SURFACE } from '@velto/ui';
import { ChevronDown } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';

/** Holds controls that float over the plane. */
export const Pill = ({ className, ...props }: ComponentProps<'div'>) => (
  <div
    className={cn(
      FLOATING_SURFACE,
      'pointer-events-auto flex h-10 min-w-0 items-center gap-0.5 rounded-xl px-1.5 shadow-sm select-none',
      className,
    )}
    {...props}
  />
);

export const PillDivider = () => <span className="bg-line-strong mx-1 h-4 w-px shrink-0" />;

/** Names what is chosen, and opens the choice. */
export function PillButton({ icon, children, className, ...props }: ComponentProps<'button'> & { icon: ReactNode }) {
  // The remaining props go to the button, so a menu that has it as trigger can add handlers and
  // ARIA state. They come after type, which callers can thus replace. AirConnectionsPill selects
  // the text by its truncate class.
  return (
    <button
      type="button"
      className={cn(
        'hover:bg-fill-2 flex h-7 max-w-60 min-w-0 items-center gap-2 rounded-sm px-2 font-medium',
        className,
      )}
      {...props}
    >
      {icon}
      {children && <span className="truncate">{children}</span>}
      <ChevronDown className="text-ghost -ml-0.5 size-3.5 shrink-0" />
    </button>
  );
}
