import { takeFocus } from '@velto/ui/focus';
import { useEffect, type RefObject } from 'react';
import { bringsText, isAimedByPointer } from '../../../lib/focus/aim.ts';
import { hasOpenOverlay } from '../../../lib/focus/overlays.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import type { RichTextInputHandle } from './text-field.ts';

const IN_USE = 'input, textarea, [contenteditable="true"], [role=menu][data-open]';

/** A panel has the focus itself once its empty space is clicked on. */
const NOWHERE = 'body, [data-panel-role]';

/** Where one reads: a conversation and the canvas, with the buttons in them that one has just used. */
const READING = '[role=log], [data-air-plane]';

/** A space scrolls where one reads. Only the letter behind it tells that it was the beginning of the next word. */
function endWord(field: RichTextInputHandle | null): void {
  if (!field) return;
  const { value, selectionStart: caret } = field;
  if (/\S$/.test(value.slice(0, caret))) field.setValue(`${value.slice(0, caret)} ${value.slice(caret)}`, caret + 1);
}

/**
 * What is typed or pasted where nothing takes it is meant for the message, and goes to what has the focus after this.
 * `show` is for a field that is hidden, which would take none.
 */
export function useStrayLetters(
  field: RefObject<RichTextInputHandle | null>,
  isMain: boolean,
  show?: () => void,
): void {
  const latestShow = useLatest(show);
  useEffect(() => {
    if (!isMain) return undefined;
    let isAfterSpace = false;
    const listen = (event: KeyboardEvent) => {
      if (event.key === 'Shift') return;
      const isNextWord = isAfterSpace;
      isAfterSpace = false;
      const { activeElement } = document;
      const isStray = isAimedByPointer() || activeElement?.matches(NOWHERE) || activeElement?.closest(READING);
      if (!isStray || event.defaultPrevented || hasOpenOverlay() || activeElement?.closest(IN_USE)) return;
      isAfterSpace = event.key === ' ';
      if (!bringsText(event)) return;
      latestShow()?.();
      takeFocus(field.current);
      if (isNextWord) endWord(field.current);
    };
    document.addEventListener('keydown', listen);
    return () => document.removeEventListener('keydown', listen);
  }, [field, isMain, latestShow]);
}
