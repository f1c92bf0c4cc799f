import type { RichTextInputHandle } from './text-field.ts';

const IN_USE = 'input, textarea, [contenteditable="true"], [role=menu][data-open]';

/** Not from what the user has turned to meanwhile, and not where it would raise a keyboard on the screen. */
export function takeFocusBack(field: RichTextInputHandle | null): void {
  if (!document.activeElement?.closest(IN_USE) && !matchMedia('(pointer: coarse)').matches) field?.focus();
}
