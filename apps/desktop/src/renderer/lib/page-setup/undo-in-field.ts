import { bearsKey } from '../../actions/hotkeys.ts';

/**
 * Outside a field these keys take back what was typed last anywhere on the page, also in a text that nobody looks at.
 * The menu's Undo isn't a key, and still reaches the text that it was opened from.
 */
export function keepUndoInItsField(): void {
  addEventListener('keydown', (event) => {
    const { ctrlKey, metaKey, target } = event;
    if (!(ctrlKey || metaKey) || !['z', 'y'].some((letter) => bearsKey(event, letter))) return;
    const isInField = target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
    if (!isInField) event.preventDefault();
  });
}

/**
 * React also writes each change into a text area's default text. For the browser that ends what is being typed, and
 * undo would take back one letter at a time.
 */
export function keepTypingTogether(): void {
  const area = HTMLTextAreaElement.prototype;
  const known = Object.getOwnPropertyDescriptor(area, 'defaultValue')!;
  Object.defineProperty(area, 'defaultValue', {
    ...known,
    set(this: HTMLTextAreaElement, text: string) {
      if (this !== document.activeElement) known.set!.call(this, text);
    },
  });
}
