/*
 * Draws a thin line between contents, lying or standing.
 */
import { Separator as Base } from '@base-ui/react/separator';
import { cn, type PartProps } from '@velto/ui';

interface SeparatorProps extends PartProps<typeof Base> {
  /** False for a line that means something, which screen readers then announce. */
  decorative?: boolean;
}

/**
 * `|| undefined` leaves `aria-hidden` out for a line with a meaning. A vertical line takes its
 * height from a flex row, so it needs one as its parent.
 */
export function Separator({ orientation = 'horizontal', decorative = true, className, ...props }: SeparatorProps) {
  return (
    <Base
      data-slot="separator"
      orientation={orientation}
      aria-hidden={decorative || undefined}
      className={cn('bg-line shrink-0', orientation === 'horizontal' ? 'h-px w-full' : 'w-px self-stretch', className)}
      {...props}
    />
  );
}
