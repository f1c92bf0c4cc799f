/*
 * Builds the class names of a button from a variant and a size, and offers them both as a
 * component and as a plain function, so that other elements can look the same. Both go through
 * buttonVariants, so a change to the tables reaches either use.
 */
import { cn } from '@velto/ui';
import type { ComponentProps } from 'react';

const VARIANTS = {
  default: 'bg-foreground text-background hover:opacity-88',
  destructive: 'bg-destructive dark:text-background text-[white] hover:opacity-90',
  outline: 'ring-line-strong hover:bg-fill-1 ring-1 ring-inset',
  secondary: 'bg-fill-2 hover:bg-fill-3',
  ghost: 'text-muted hover:bg-fill-2 hover:text-foreground',
  link: 'underline-offset-3 hover:underline',
};
const SIZES = {
  default: 'h-[34px] px-3.5',
  sm: 'h-[30px] px-3',
  lg: 'h-[38px] px-5',
  icon: 'size-[34px]',
};

interface VariantOptions {
  variant?: keyof typeof VARIANTS;
  size?: keyof typeof SIZES;
  className?: string;
}

/**
 * May be called with nothing at all, which gives the default look. The caller's classes come last,
 * after the variant and size.
 */
export const buttonVariants = ({ variant = 'default', size = 'default', className }: VariantOptions = {}): string =>
  cn(
    'inline-flex shrink-0 items-center justify-center gap-2 rounded-md font-medium whitespace-nowrap select-none',
    'transition-[background-color,opacity] duration-100 disabled:pointer-events-none disabled:opacity-50',
    '[&_svg]:pointer-events-none [&_svg]:size-[15px] [&_svg]:shrink-0',
    VARIANTS[variant],
    SIZES[size],
    className,
  );

export type ButtonProps = ComponentProps<'button'> & VariantOptions;

export function Button({ variant, size, className, ...props }: ButtonProps) {
  // The remaining props come last and can replace data-slot. No type is set, so inside a form the
  // button submits unless the caller passes another type.
  return <button data-slot="button" className={buttonVariants({ variant, size, className })} {...props} />;
}
