/*
 * Lays out the message that stands where a list or page has nothing to show. `Empty` centres its
 * children in a column; the header holds media, title and description, and the content part holds
 * what can be done about it. Each part is a styled div that passes on its props and can be used
 * without the others.
 */
import { cn } from '@velto/ui';
import type { ComponentProps } from 'react';

type BlockProps = ComponentProps<'div'>;

/** Fills the free space of a column, and stands a little above its middle. */
export const Empty = ({ className, ...props }: BlockProps) => (
  <div
    data-slot="empty"
    className={cn(
      'flex min-h-0 min-w-0 flex-1 flex-col items-center justify-center gap-4 p-6 pb-[min(20%,96px)] text-center text-balance',
      className,
    )}
    {...props}
  />
);

export const EmptyHeader = ({ className, ...props }: BlockProps) => (
  <div data-slot="empty-header" className={cn('flex max-w-90 flex-col items-center gap-1', className)} {...props} />
);

/**
 * The `icon` variant draws its symbol pale and with thin lines. It sets a size only on an svg
 * without a `size-` class, so a caller can choose another one.
 */
export const EmptyMedia = ({
  variant = 'default',
  className,
  ...props
}: BlockProps & { variant?: 'default' | 'icon' }) => (
  <div
    data-slot="empty-icon"
    data-variant={variant}
    className={cn(
      'mb-2 [&_svg]:pointer-events-none',
      variant === 'icon' && "text-ghost [&_svg]:stroke-[1.25] [&_svg:not([class*='size-'])]:size-9",
      className,
    )}
    {...props}
  />
);

export const EmptyTitle = ({ className, ...props }: BlockProps) => (
  <div data-slot="empty-title" className={cn('text-md font-semibold', className)} {...props} />
);

/**
 * Long words break anywhere, so a path or an address can't widen the column.
 */
export const EmptyDescription = ({ className, ...props }: BlockProps) => (
  <div
    data-slot="empty-description"
    className={cn('text-muted wrap-anywhere [&_a]:underline [&_a]:underline-offset-3', className)}
    {...props}
  />
);

/**
 * Buttons that don't fit side by side wrap onto the next line and stay centred.
 */
export const EmptyContent = ({ className, ...props }: BlockProps) => (
  <div
    data-slot="empty-content"
    className={cn('flex max-w-90 flex-wrap items-center justify-center gap-2', className)}
    {...props}
  />
);
