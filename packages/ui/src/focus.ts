/**
 * Where the focus goes. Whatever moves it says why, so that what closes can't take it from what it has just opened:
 *
 * - `takeFocus`: the user has just asked for this place. It wins over all that closes or arrives.
 * - `giveBackFocus`: something has closed. The focus returns to where it was, unless something has taken it since.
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

export function takeFocus(
  place: HTMLElement | null | undefined,
  options: FocusOptions = { preventScroll: true },
): void {
  place?.focus(options);
}

/**
 * For the `finalFocus` of popups, which then move nothing themselves. They would decide while they are taken out of the
 * page, and the field that they have opened comes into it, and takes the focus, in the same moment.
 */
export function giveBackFocus(closedBy?: string): false {
  queueMicrotask(() => {
    if (isFocusFree()) takeFocus(places.find(isThere), { preventScroll: true, focusVisible: closedBy === 'keyboard' });
  });
  return false;
}

globalThis.document?.addEventListener('focusin', notePlace, true);
