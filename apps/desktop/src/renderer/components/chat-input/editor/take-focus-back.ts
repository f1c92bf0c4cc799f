import { useEffect, type RefObject } from 'react';
import { bringsText, isAimedByPointer } from '../../../lib/focus/aim.ts';
import { hasOpenOverlay } from '../../../lib/focus/overlays.ts';
import type { RichTextInputHandle } from './text-field.ts';

const IN_USE = 'input, textarea, [contenteditable="true"], [role=menu][data-open]';

/** Not from what the user has turned to meanwhile, and not where it would raise a keyboard on the screen. */
export function takeFocusBack(field: RichTextInputHandle | null): void {
  if (!document.activeElement?.closest(IN_USE) && !matchMedia('(pointer: coarse)').matches) field?.focus();
}

/** A panel has the focus itself once its empty space is clicked on. */
const NOWHERE = 'body, [data-panel-role]';

/** Where one reads: a conversation and the canvas, with the buttons in them that one has just used. */
const READING = '[role=log], [data-air-plane]';

/** What is typed or pasted where nothing takes it is meant for the message, and goes to what has the focus after this. */
export function useStrayLetters(field: RefObject<RichTextInputHandle | null>, isMain: boolean): void {
  useEffect(() => {
    if (!isMain) return undefined;
    const listen = (event: KeyboardEvent) => {
      const { activeElement } = document;
      const isStray = isAimedByPointer() || activeElement?.matches(NOWHERE) || activeElement?.closest(READING);
      const isTaken = event.defaultPrevented || hasOpenOverlay();
      if (isStray && !isTaken && bringsText(event)) takeFocusBack(field.current);
    };
    document.addEventListener('keydown', listen);
    return () => document.removeEventListener('keydown', listen);
  }, [field, isMain]);
}
