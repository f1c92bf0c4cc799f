/*
 * Draws a small label in one of four looks. `badgeVariants` gives the classes alone, for an
 * element other than the span of `Badge`.
 */
import { cn } from '@velto/ui';
import type { ComponentProps } from 'react';

const VARIANTS = {
  default: 'bg-foreground text-background',
  secondary: 'bg-fill-2 text-muted',
  destructive: 'bg-destructive/12 text-destructive-ink',
  outline: 'text-muted ring-line-strong ring-1 ring-inset',
};

interface VariantOptions {
  variant?: keyof typeof VARIANTS;
  className?: string;
}

/**
 * Can be called with no argument at all, which gives the default look. The caller's classes come
 * last.
 */
export const badgeVariants = ({ variant = 'default', className }: VariantOptions = {}): string =>
  cn(
    'inline-flex h-5 shrink-0 items-center gap-1 rounded-sm px-1.5 text-xs font-medium whitespace-nowrap [&>svg]:size-3',
    VARIANTS[variant],
    className,
  );

export type BadgeProps = ComponentProps<'span'> & VariantOptions;

export function Badge({ variant, className, ...props }: BadgeProps) {
  return <span data-slot="badge" className={badgeVariants({ variant, className })} {...props} />;
}
