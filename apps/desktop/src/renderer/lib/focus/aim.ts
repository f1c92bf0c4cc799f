type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey'>;

/** Also the first key of one that is composed. */
export const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyPress): boolean =>
  /^(?:\S|Process|Dead)$/u.test(key) && !ctrlKey && !metaKey && !altKey;

const isModifier = ({ key }: KeyPress): boolean => /^(?:Shift|Control|Alt|AltGraph|Meta|CapsLock)$/.test(key);

let isByPointer = false;
document.addEventListener('pointerdown', () => (isByPointer = true), true);
document.addEventListener('keydown', (event) => (isByPointer &&= isLetter(event) || isModifier(event)), true);

/**
 * Whether the focus came by a press and not by keys. Who has just clicked on a row means its chat with the next letter,
 * and not the row's own shortcuts. `:focus-visible` can't tell: it holds as soon as any key is pressed.
 */
export const isAimedByPointer = (): boolean => isByPointer;

let isWriting = false;
document.addEventListener('pointerdown', () => (isWriting = false), true);
document.addEventListener(
  'keydown',
  (event) => {
    if (!isModifier(event)) isWriting = isLetter(event) || /^(?: |Backspace|Delete)$/.test(event.key);
  },
  true,
);

/** Whether somebody writes in a field that is no composer. A composer that appears meanwhile was not asked for. */
export const isWritingElsewhere = (): boolean =>
  isWriting &&
  document.activeElement?.matches('input, textarea, [contenteditable=true]') === true &&
  !document.activeElement.closest('[data-composer]');
