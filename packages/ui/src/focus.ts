/**
 * Where the focus goes. Whatever moves it says why, so that what closes can't take it from what it has just opened:
 *
 * - `takeFocus`: the user has just asked for this place. It wins over all that closes or arrives.
 * - `offerFocus`: something has arrived by itself. It gets the focus only from nobody who writes.
 * - `giveBackFocus`: something has closed, or was removed. The focus returns to where it was, unless something has taken it since.
 */

/** The latest first. Of those that lie in what has closed, none is there any more. */
let places: HTMLElement[] = [];
const MOST_PLACES = 12;

function notePlace({ target }: Event): void {
  if (!(target instanceof HTMLElement)) return;
  places = [target, ...places.filter((place) => place !== target && place.isConnected)].slice(0, MOST_PLACES);
}

/** A popup stays in the page while it fades. */
const GOING = '[data-closed], [inert], [hidden]';

const isThere = (place: HTMLElement): boolean =>
  place.isConnected && !place.closest(GOING) && !place.matches(':disabled') && place.checkVisibility();

/** Whether no place has it: the one that had it is gone, or going. */
export function isFocusFree(): boolean {
  const { activeElement } = document;
  return !activeElement || activeElement === document.body || activeElement.closest(GOING) !== null;
}

/** An element, or an editor, which goes on at its caret. */
type Place = Pick<HTMLElement, 'focus'> | null | undefined;

export const takeFocus = (place: Place, options?: FocusOptions): void => place?.focus(options);

/** Who writes in a field, or has opened something, is not taken from there. */
const IN_USE = 'input, textarea, [contenteditable="true"], [role=menu][data-open]';

export function offerFocus(place: Place, options?: FocusOptions): void {
  if (isFocusFree() || !document.activeElement?.closest(IN_USE)) takeFocus(place, options);
}

/**
 * For the `finalFocus` of popups, which then move nothing themselves. They would decide while they are taken out of the
 * page, and the field that they have opened comes into it, and takes the focus, in the same moment.
 */
export function giveBackFocus(closedBy?: string): false {
  queueMicrotask(() => {
    if (globalThis.document && isFocusFree())
      takeFocus(places.find(isThere), { preventScroll: true, focusVisible: closedBy === 'keyboard' });
  });
  return false;
}

const ENDS_SOMETHING = /^(?:Enter|Escape|Delete|Backspace)$/;

/** A field that goes by a key leaves the focus nowhere, unless whoever takes it out has another place for it. */
function followRemoval({ key }: KeyboardEvent): void {
  const holder = document.activeElement;
  if (!holder || !ENDS_SOMETHING.test(key)) return;
  setTimeout(() => !holder.isConnected && giveBackFocus('keyboard'));
}

globalThis.document?.addEventListener('focusin', notePlace, true);
globalThis.window?.addEventListener('keydown', followRemoval, true);
