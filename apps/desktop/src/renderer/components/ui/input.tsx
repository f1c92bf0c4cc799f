import { cn } from '@velto/ui';
import type { ComponentProps } from 'react';

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return (
    <input
      data-slot="input"
      className={cn(
        'bg-input ring-line-strong placeholder:text-ghost h-[34px] w-full rounded-md px-3 ring-1 ring-inset',
        'transition-shadow duration-100 disabled:cursor-not-allowed disabled:opacity-50',
        'focus:ring-accent focus:outline-2 focus:outline-offset-0 focus:outline-accent/25',
        'aria-invalid:ring-destructive',
        className,
      )}
      {...props}
    />
  );
}

export function Label({ className, htmlFor, ...props }: ComponentProps<'label'>) {
  return <label data-slot="label" htmlFor={htmlFor} className={cn('font-medium select-none', className)} {...props} />;
}
