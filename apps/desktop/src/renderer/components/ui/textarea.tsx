import { cn } from '@velto/ui';
import { takeFocus } from '@velto/ui/focus';
import { useState, type ComponentProps } from 'react';
import { FIELD } from './field-style.ts';

/** Puts the caret behind the field's text, where the user goes on writing. */
function writeOn(field: HTMLTextAreaElement | null): void {
  takeFocus(field);
  field?.setSelectionRange(field.value.length, field.value.length);
}

/** Grows with its text; a `max-h-*` class makes it scroll instead. */
export function Textarea({ className, autoFocus, ...props }: ComponentProps<'textarea'>) {
  // The browser's own puts the caret in front of what is there already. Only a new field takes the focus.
  const [ref] = useState(() => (autoFocus ? writeOn : undefined));
  return (
    <textarea
      ref={ref}
      data-slot="textarea"
      className={cn(FIELD, 'block field-sizing-content min-h-16 resize-none py-[7px]', className)}
      {...props}
    />
  );
}
