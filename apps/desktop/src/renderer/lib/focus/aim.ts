import { bearsKey } from '../../actions/hotkeys.ts';
import { isMac } from '../platform.ts';

type KeyPress = Pick<KeyboardEvent, 'key' | 'keyCode' | 'ctrlKey' | 'metaKey' | 'altKey'>;

/** Also the first key of one that is composed. A Mac types "@" and other signs with its Alt key. */
export const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyPress): boolean =>
  /^(?:\S|Process|Dead)$/u.test(key) && !ctrlKey && !metaKey && (!altKey || isMac);

/** A letter, or the keys that paste. */
export const bringsText = (press: KeyPress): boolean =>
  isLetter(press) || ((press.ctrlKey || press.metaKey) && !press.altKey && bearsKey(press, 'v'));

/** A text, or the first key of one that goes on. */
export const writesOn = (press: KeyPress): boolean => bringsText(press) || /^(?: |Backspace|Delete)$/.test(press.key);

export const isModifier = ({ key }: KeyPress): boolean => /^(?:Shift|Control|Alt|AltGraph|Meta|CapsLock)$/.test(key);

/** What is typed there leads the focus nowhere: it comes back to where it was. */
const isInPopup = ({ target }: Event): boolean =>
  target instanceof Element && target.closest('[role=dialog], [role=alertdialog], [role=menu]') !== null;

/** Who presses one writes next in what it opens, which may take a moment to come. */
const OPENER = ':is([aria-haspopup], [data-opens-field])[aria-expanded="false"]';

/** The one that was pressed last, until the focus goes on from there. */
let opener: Element | null = null;
let isByPointer = false;
let isUnasked = false;
let hasWritten = false;

document.addEventListener(
  'pointerdown',
  ({ target }) => {
    opener = (target as Element).closest(OPENER);
    isByPointer = true;
    isUnasked = false;
    hasWritten = false;
  },
  true,
);
// On the window: a command's key goes no further.
window.addEventListener(
  'keydown',
  (event) => {
    const writes = isLetter(event);
    const isPartOfText = writesOn(event) || isModifier(event);
    isByPointer &&= isPartOfText || isInPopup(event);
    isUnasked &&= isPartOfText;
    hasWritten ||= writes;
  },
  true,
);
window.addEventListener('blur', () => (hasWritten = false));
document.addEventListener('focusin', ({ target }) => {
  if (target !== opener) opener = null;
});

/**
 * Whether the focus came by a press and not by keys. Who has just clicked on a row means its chat with the next letter,
 * and not the row's own shortcuts. `:focus-visible` can't tell: it holds as soon as any key is pressed.
 */
export const isAimedByPointer = (): boolean => isByPointer && (!opener || document.activeElement !== opener);

/** For a page that takes the place of another by itself. It holds until the user does more than write. */
export const noteUnaskedPage = (): void => void (isUnasked = true);
export const isPageUnasked = (): boolean => isUnasked;

const FIELDS = 'input, textarea, [contenteditable="true"]';

const ROW = '[data-focus-zone="navigator"] [role="option"]';

/** Whether somebody writes in another field than a composer, or goes through a list by keys, and one has appeared unasked. */
export function isInterrupted(): boolean {
  const holder = document.activeElement;
  if (!isUnasked || !holder || holder.closest('[data-composer]')) return false;
  return holder.matches(FIELDS) || (!isByPointer && holder.matches(ROW));
}

/** Whether somebody writes here. Who follows a link has clicked on it, in this window or in another one. */
export const isWriting = (): boolean => hasWritten;

/** The field that has the focus. One that is hidden or closes keeps it only until something else takes it. */
export function findFocusedField(): Element | undefined {
  const field = document.activeElement?.closest(FIELDS);
  return field && !field.closest('[hidden], [data-closed]') ? field : undefined;
}

export const textIn = (field: Element): string => ('value' in field ? String(field.value) : (field.textContent ?? ''));
