/*
 * Draws the keys of a shortcut as small caps, and sets several of them in a row.
 */
import { cn } from '@velto/ui';
import type { ComponentProps } from 'react';

/**
 * As wide as it is high at least, so a single letter gets a square cap.
 */
export const Kbd = ({ className, ...props }: ComponentProps<'kbd'>) => (
  <kbd
    className={cn(
      'bg-fill-1 ring-line-strong text-muted inline-flex h-5 min-w-5 items-center justify-center rounded-xs px-1.5 font-sans text-xs ring-1 ring-inset',
      className,
    )}
    {...props}
  />
);

export const KbdGroup = ({ className, ...props }: ComponentProps<'span'>) => (
  <span className={cn('inline-flex shrink-0 items-center gap-1', className)} {...props} />
);
