/*
 * Draws a small badge of fixed height for a list's row, wrapped in a hint only where `tooltip` has
 * text.
 */
import { cn, Hint } from '@velto/ui';
import type { CSSProperties, ReactNode } from 'react';

interface EntityListBadgeProps {
  children: ReactNode;
  variant?: 'text' | 'icon';
  colorClass?: string;
  style?: CSSProperties;
  tooltip?: string;
  className?: string;
}

export function EntityListBadge({
  children,
  variant = 'text',
  colorClass,
  style,
  tooltip,
  className,
}: EntityListBadgeProps) {
  // An icon gets a square, as wide as the badge is high; text widens the badge and does not wrap.
  const shape = variant === 'icon' ? 'w-[18px] justify-center' : 'px-1.5 text-xs font-medium whitespace-nowrap';
  const badge = (
    <span
      className={cn('text-muted inline-flex h-[18px] shrink-0 items-center rounded-xs', shape, colorClass, className)}
      style={style}
    >
      {children}
    </span>
  );
  return tooltip ? <Hint label={tooltip}>{badge}</Hint> : badge;
}
