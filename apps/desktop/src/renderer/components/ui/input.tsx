/*
 * Draws the app's one-line text field and its label as native elements, which take every attribute
 * of their kind.
 */
import { cn } from '@velto/ui';
import type { ComponentProps } from 'react';
import { FIELD } from './field-style.ts';

export function Input({ className, ...props }: ComponentProps<'input'>) {
  // The props are spread last, so a caller's attribute replaces one set here, while `className` is
  // taken out first and merged.
  return <input data-slot="input" className={cn(FIELD, 'h-[34px] pointer-coarse:min-h-11', className)} {...props} />;
}

export function Label({ className, htmlFor, ...props }: ComponentProps<'label'>) {
  return (
    <label
      data-slot="label"
      htmlFor={htmlFor}
      className={cn(
        'inline-flex items-center gap-1.5 font-medium select-none [&>svg]:size-3.5',
        'peer-disabled:pointer-events-none peer-disabled:opacity-50',
        'group-data-[disabled=true]:pointer-events-none group-data-[disabled=true]:opacity-50',
        className,
      )}
      {...props}
    />
  );
}
