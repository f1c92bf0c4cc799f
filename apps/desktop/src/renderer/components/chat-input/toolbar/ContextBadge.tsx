import { cn, Hint } from '@velto/ui';
import { ChevronDown } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { FadingText } from '../../ui/display/fading-text.tsx';

interface ContextBadgeProps extends ComponentProps<'button'> {
  icon: ReactNode;
  label: string;
  /** Shows the label although nothing is selected, as an invitation. */
  isExpanded?: boolean;
  hasSelection?: boolean;
  showChevron?: boolean;
  tooltip?: ReactNode;
  isOpen?: boolean;
}

/** The button of the toolbar's selectors. */
export function FreeFormInputContextBadge(props: ContextBadgeProps) {
  const { icon, label, isExpanded, hasSelection, showChevron, tooltip, isOpen, className, ...rest } = props;
  const button = (
    <button
      aria-label={label}
      {...rest}
      type="button"
      className={cn(
        'text-faint hover:bg-fill-2 hover:text-foreground flex h-7 min-w-7 items-center gap-1.5 rounded-md px-1.5 select-none',
        'disabled:pointer-events-none disabled:opacity-50 [&>svg]:shrink-0 [&>svg:first-child]:size-4',
        hasSelection && 'text-muted',
        hasSelection && !isExpanded && 'ring-line mx-0.5 ring-1 ring-inset',
        isOpen && 'bg-fill-2',
        className,
      )}
    >
      {icon}
      {(isExpanded || hasSelection) && (
        <FadingText fadeWidth={20} className="max-w-35 @max-xl/toolbar:hidden">
          {label}
        </FadingText>
      )}
      {isExpanded && showChevron && <ChevronDown className="size-3 opacity-60 @max-2xl/toolbar:hidden" />}
    </button>
  );
  if (!tooltip) return button;
  // The button stays the same element while its menu opens, or the menu would lose its anchor.
  return (
    <Hint label={tooltip} disabled={isOpen || rest['aria-expanded'] === true}>
      {button}
    </Hint>
  );
}
