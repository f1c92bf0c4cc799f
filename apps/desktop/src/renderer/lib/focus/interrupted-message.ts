import { findFocusedField, isAimedByPointer, textIn, writesOn } from './aim.ts';
import { dispatchFocusInputEvent } from './focus-input.ts';
import { hasOpenOverlay } from './overlays.ts';

const REQUEST = '[data-asks]';

/** Whoever presses these in the middle of a message never leaves it. */
const ANSWER = `${REQUEST} button, [data-in-passing]`;

/** Whoever turns to these goes on with it. Another composer's buttons belong to its own message. */
const PASSING = `button:not([data-composer] *), [role=menu], ${REQUEST}, ${ANSWER}`;

/** Who has written nothing yet and turns from one to the other means the chat there. */
const PLACE = '[data-panel-role=content], #air';

let interrupted: HTMLElement | null | undefined;

/** The field that has the focus, unless a press there leaves it for good. */
function findFieldInUse(target: Element): Element | undefined {
  const field = findFocusedField();
  return field && (textIn(field) || field.closest(PLACE)?.contains(target)) ? field : undefined;
}

/**
 * Whether a request is answered, or a run stopped, in the middle of a message. The button goes in a moment, or waits for
 * the server, and must not take the focus along: the next word begins with a space, which would be lost or press it again.
 */
export const isAnswerInPassing = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(ANSWER) !== null && findFieldInUse(target) !== undefined;

/** Goes on with the message that somebody was writing when they pressed a button or answered a request, if any. */
export function goOnWriting(): boolean {
  if (!interrupted?.checkVisibility() || interrupted.closest('[inert]')) return false;
  // The editor's own focus: the element's would begin at the start of the text.
  dispatchFocusInputEvent({ sessionId: interrupted.dataset['composer'] });
  return true;
}

document.addEventListener(
  'pointerdown',
  ({ target }) => {
    const field = findFocusedField();
    if (!(target instanceof Element && target.closest(PASSING))) interrupted = undefined;
    else if (field && !field.closest(REQUEST)) interrupted = findFieldInUse(target)?.closest('[data-composer]');
  },
  true,
);
document.addEventListener('mousedown', (event) => isAnswerInPassing(event.target) && event.preventDefault(), true);
// Its own fields have kept the focus until then, and are switched off now.
document.addEventListener('submit', ({ target }) => void ((target as Element).closest(REQUEST) && goOnWriting()));
document.addEventListener(
  'keydown',
  (event) => {
    if (event.key === 'Escape' && !hasOpenOverlay()) interrupted = undefined;
    const isStray = writesOn(event) && (isAimedByPointer() || document.activeElement === document.body);
    if (!interrupted || !isStray || findFocusedField() || hasOpenOverlay()) return;
    // What the key writes follows the focus. For all others it would still be a press on the button, or a shortcut.
    if (goOnWriting()) event.stopPropagation();
  },
  true,
);
