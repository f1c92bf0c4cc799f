import { isGround, setGuide } from '@velto/ui/focus';
import { findFocusedField, isAimedByPointer, textIn, writesOn } from './aim.ts';
import { dispatchFocusInputEvent } from './focus-input.ts';
import { hasOpenOverlay } from './overlays.ts';

const REQUEST = '[data-asks]';

/** Whoever presses these in the middle of a message never leaves it. */
const ANSWER = `${REQUEST} button, [data-in-passing]`;

const SEARCH = 'search, [type=search]';

/** By these the canvas and its cards are moved, to see what lies beside. */
const GRIP = '.react-flow__pane, [data-drag-id] header';

/** Whoever turns to these goes on with it. */
const ASIDE = `button, [data-node-control], ${SEARCH}, ${GRIP}`;

/** A chat that floats above the others. */
const FLOATING = '[data-air-panel]:has([data-composer])';

/** Who has written nothing yet and turns from one to the other means the chat there. */
const PLACE = '[data-panel-role=content], #air';

/** The latest first. The one below a floating chat goes on when that has closed. */
let interrupted: string[] = [];

const idOf = (field: Element): string[] => {
  const id = field.closest<HTMLElement>('[data-composer]')?.dataset['composer'];
  return id ? [id] : [];
};

/** All popups lie outside the page's root. What stands in another composer belongs to the message there. */
const isAside = (target: Element): boolean =>
  !target.closest('#root') ||
  target.closest(`${REQUEST}, ${FLOATING}`) !== null ||
  (!target.closest('[data-composer]') && target.closest(ASIDE) !== null);

const isInUse = (field: Element, target: Element): boolean =>
  textIn(field) !== '' || field.closest(PLACE)?.contains(target) === true;

/**
 * Whether a request is answered, or a run stopped, in the middle of a message. The button goes in a moment, or waits for
 * the server, and must not take the focus along: the next word begins with a space, which would be lost or press it again.
 */
export function isAnswerInPassing(target: EventTarget | null): boolean {
  const field = findFocusedField();
  return field !== undefined && target instanceof Element && target.closest(ANSWER) !== null && isInUse(field, target);
}

/** Goes on with the message that somebody has left for a button, a request or a search, if any. */
export function goOnWriting(): boolean {
  const boxes = [...document.querySelectorAll<HTMLElement>('[data-composer]')];
  const ids = boxes
    .filter((box) => box.checkVisibility() && !box.closest('[inert]'))
    .map(({ dataset }) => dataset['composer']);
  const sessionId = interrupted.find((id) => ids.includes(id));
  if (!sessionId) return false;
  // The editor's own focus: the element's would begin at the start of the text.
  dispatchFocusInputEvent({ sessionId });
  return true;
}

/** For a button that leads to something else, whose keys are then meant for that. */
export const leaveMessage = (): void => void (interrupted = []);

/** Their popups are short breaks in a message. */
const BESIDE_MESSAGE = '[data-composer] button, [data-beside-message] button';

function leadToMessage(place: HTMLElement, closedBy?: string): boolean {
  const chat = place.closest('[data-composer]') ?? place.closest('[data-panel-role=content]');
  const isBeside = place.matches(BESIDE_MESSAGE) && !place.closest(REQUEST);
  // Who reads by keys goes on reading.
  const isInPassing = isBeside || (closedBy !== 'keyboard' && isGround(place));
  if (!chat || !isInPassing || matchMedia('(pointer: coarse)').matches) return false;
  const [sessionId] = idOf(chat.querySelector('[data-editor]') ?? place);
  if (!goOnWriting()) dispatchFocusInputEvent({ sessionId });
  // A request can stand in the composer's place.
  return findFocusedField() !== undefined;
}

setGuide(leadToMessage);

function noteLeft(field: unknown, target: EventTarget | null): void {
  if (!(target instanceof Element)) return;
  if (!isAside(target)) {
    // A popup of its buttons keeps the focus for a moment while it closes, and a space would press what it offered.
    interrupted = idOf(target);
  } else if (field instanceof Element && field.matches('[data-composer] :is(textarea, [contenteditable="true"])')) {
    const below = field.closest(FLOATING) ? interrupted : [];
    interrupted = isInUse(field, target) ? [...idOf(field), ...below] : below;
  }
}

document.addEventListener('pointerdown', ({ target }) => noteLeft(findFocusedField(), target), true);
document.addEventListener(
  'wheel',
  ({ target }) => {
    const field = findFocusedField();
    if (field && (target as Element).closest('[data-air-plane]')) noteLeft(field, field);
  },
  { capture: true, passive: true },
);
document.addEventListener('focusin', ({ target, relatedTarget }) => {
  // A key opens it as well.
  if ((target as Element).closest(SEARCH)) noteLeft(relatedTarget, target);
});
document.addEventListener('mousedown', (event) => isAnswerInPassing(event.target) && event.preventDefault(), true);
// The request's own fields have kept the focus until then, and are switched off now.
document.addEventListener('submit', ({ target }) => void ((target as Element).closest(REQUEST) && goOnWriting()));
document.addEventListener(
  'keydown',
  (event) => {
    const field = findFocusedField();
    // Who has turned to another message by keys is there now.
    if (field && !isAside(field)) leaveMessage();
    const isStray = writesOn(event) && (isAimedByPointer() || document.activeElement === document.body);
    if (field || !isStray || hasOpenOverlay()) return;
    // What the key writes follows the focus. For all others it would still be a press on the button, or a shortcut.
    if (goOnWriting()) event.stopPropagation();
  },
  true,
);
