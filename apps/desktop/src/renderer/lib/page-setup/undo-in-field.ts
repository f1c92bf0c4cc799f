/**
 * Outside a field these keys take back what was typed last anywhere on the page, also in a text that nobody looks at.
 * The menu's Undo isn't a key, and still reaches the text that it was opened from.
 */
export function keepUndoInItsField(): void {
  addEventListener('keydown', (event) => {
    const { key, ctrlKey, metaKey, target } = event;
    if (!(ctrlKey || metaKey) || !['z', 'y'].includes(key.toLowerCase())) return;
    const isInField = target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'));
    if (!isInField) event.preventDefault();
  });
}
