type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey'>;

/** Also the first key of one that is composed. */
export const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyPress): boolean =>
  /^(?:\S|Process|Dead)$/u.test(key) && !ctrlKey && !metaKey && !altKey;

const isModifier = ({ key }: KeyPress): boolean => /^(?:Shift|Control|Alt|AltGraph|Meta|CapsLock)$/.test(key);

/** What is typed there leads the focus nowhere: it comes back to where it was. */
const isInPopup = ({ target }: Event): boolean =>
  target instanceof Element && target.closest('[role=dialog], [role=alertdialog], [role=menu]') !== null;

let isByPointer = false;
document.addEventListener('pointerdown', () => (isByPointer = true), true);
document.addEventListener(
  'keydown',
  (event) => (isByPointer &&= isLetter(event) || isModifier(event) || isInPopup(event)),
  true,
);

/**
 * Whether the focus came by a press and not by keys. Who has just clicked on a row means its chat with the next letter,
 * and not the row's own shortcuts. `:focus-visible` can't tell: it holds as soon as any key is pressed.
 */
export const isAimedByPointer = (): boolean => isByPointer;

let isUnasked = false;
document.addEventListener('pointerdown', () => (isUnasked = false), true);
document.addEventListener(
  'keydown',
  (event) => (isUnasked &&= isLetter(event) || isModifier(event) || /^(?: |Backspace|Delete)$/.test(event.key)),
  true,
);

/** For a page that takes the place of another by itself. It holds until the user does more than write. */
export const noteUnaskedPage = (): void => void (isUnasked = true);

/** Whether somebody writes in another field than a composer, of which one has appeared unasked. */
export const isInterrupted = (): boolean =>
  isUnasked &&
  document.activeElement?.matches('input, textarea, [contenteditable=true]') === true &&
  !document.activeElement.closest('[data-composer]');

let hasWritten = false;
document.addEventListener('pointerdown', () => (hasWritten = false), true);
document.addEventListener('keydown', (event) => (hasWritten ||= isLetter(event)), true);
window.addEventListener('blur', () => (hasWritten = false));

/** Whether somebody writes here. Who follows a link has clicked on it, in this window or in another one. */
export const isWriting = (): boolean => hasWritten;

/** The field that has the focus. A hidden one keeps it only until something else takes it. */
export function findFocusedField(): Element | undefined {
  const field = document.activeElement?.closest('input, textarea, [contenteditable="true"]');
  return field && !field.closest('[hidden]') ? field : undefined;
}
