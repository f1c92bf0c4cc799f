/*
 * Draws a rounded button that is switched on or off, and tells screen readers its state through
 * `aria-pressed`.
 */
import { cn } from '@velto/ui';
import type { ComponentProps } from 'react';

/**
 * Without `active` the attribute is left out, and it reads as a plain button.
 */
export function FilterChip({ active, className, ...button }: ComponentProps<'button'> & { active?: boolean }) {
  return (
    <button
      type="button"
      aria-pressed={active}
      {...button}
      className={cn(
        'flex h-6.5 shrink-0 items-center gap-1.5 rounded-full px-2.5 text-sm font-medium whitespace-nowrap transition [&>svg]:size-3.5',
        active ? 'bg-foreground text-background' : 'bg-fill-2 text-muted hover:text-foreground',
        className,
      )}
    />
  );
}
