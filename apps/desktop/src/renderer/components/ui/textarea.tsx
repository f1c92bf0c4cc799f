import { cn } from '@velto/ui';
import type { ComponentProps } from 'react';
import { FIELD } from './field-style.ts';

/** For a field's `ref`: one goes on writing behind its text. */
export function writeOn(field: HTMLTextAreaElement | null): void {
  field?.focus();
  field?.setSelectionRange(field.value.length, field.value.length);
}

/** Grows with its text; a `max-h-*` class makes it scroll instead. */
export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return (
    <textarea
      data-slot="textarea"
      className={cn(FIELD, 'block field-sizing-content min-h-16 resize-none py-[7px]', className)}
      {...props}
    />
  );
}
