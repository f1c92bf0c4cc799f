/**
 * Where the focus goes. Whatever moves it says why, so that what closes can't take it from what it has just opened:
 *
 * - `takeFocus`: the user has just asked for this place. It wins over all that closes or arrives.
 * - `offerFocus`: something has arrived by itself. It gets the focus only from nobody who writes.
 * - `giveBackFocus`: something has closed, or was removed. The focus returns to where it was, unless something has taken it since.
 */

/** The latest first. Of those that lie in what has closed, none is there any more. */
let places: HTMLElement[] = [];
/** Whoever goes through a whole dialog by Tab still comes back to the button that has opened it. */
const MOST_PLACES = 200;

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
  // An editor would raise the keyboard on the screen, over what one reads.
  if (!(place instanceof HTMLElement) && matchMedia('(pointer: coarse)').matches) return;
  if (isFocusFree() || !document.activeElement?.closest(IN_USE)) takeFocus(place, options);
}

/** Leads the focus on from a place that one has only used in passing, and answers whether it has. */
type Guide = (place: HTMLElement, closedBy?: string) => boolean;
let leadOn: Guide = () => false;
export const setGuide = (guide: Guide): void => void (leadOn = guide);

/** Takes the focus from every press in it. Who has closed something by that means nothing else. */
export const isGround = (place: Element): boolean =>
  place.matches('[role=log], [tabindex="-1"]:not(button, a, input, [role])');

const isGivenUp = (closedBy?: string): boolean =>
  isFocusFree() || (closedBy !== 'keyboard' && isGround(document.activeElement!));

/** That of a popup which hasn't taken the focus itself. */
const CLOSED_OPENER = '[aria-expanded="false"]';

function findWayBack(closedBy?: string): HTMLElement | undefined {
  const holder = document.activeElement;
  if (isGivenUp(closedBy)) return places.find(isThere);
  return holder instanceof HTMLElement && holder.matches(CLOSED_OPENER) ? holder : undefined;
}

/** What closes by a form's Enter, or once something is done, doesn't say by what. */
let isByKeys = false;

/**
 * For the `finalFocus` of popups, which then move nothing themselves. They would decide while they are taken out of the
 * page, and the field that they have opened comes into it, and takes the focus, in the same moment.
 */
export function giveBackFocus(closedBy?: string): false {
  queueMicrotask(() => {
    const place = globalThis.document && findWayBack(closedBy);
    if (place && !leadOn(place, closedBy))
      takeFocus(place, { preventScroll: true, focusVisible: closedBy ? closedBy === 'keyboard' : isByKeys });
  });
  return false;
}

const ENDS_SOMETHING = /^(?:Enter|Escape|Delete|Backspace| )$/;
const REGION = '[data-slot$="-content"], [data-panel-role], [data-focus-zone], [data-air-plane]';

/**
 * A control that goes by its key leaves the focus nowhere, unless whoever takes it out has another place for it. It stays
 * in the same part of the window: on a button elsewhere, used some time ago, the next words would press that.
 */
function followRemoval({ key }: KeyboardEvent): void {
  const holder = document.activeElement;
  const region = holder?.closest<HTMLElement>(REGION);
  if (!holder || !ENDS_SOMETHING.test(key)) return;
  setTimeout(() => {
    if (holder.isConnected || !isFocusFree()) return;
    if (!region || !isThere(region)) return void giveBackFocus('keyboard');
    const place = places.find((known) => isThere(known) && region.contains(known));
    takeFocus(place ?? region, { preventScroll: true });
  });
}

globalThis.document?.addEventListener('focusin', notePlace, true);
globalThis.window?.addEventListener('keydown', followRemoval, true);
for (const type of ['keydown', 'pointerdown'])
  globalThis.window?.addEventListener(type, () => (isByKeys = type === 'keydown'), true);
