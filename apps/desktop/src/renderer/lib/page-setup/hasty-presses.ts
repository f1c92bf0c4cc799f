const PAUSE_MS = 500;
let answeredByKeyAt = -PAUSE_MS;

/** They go on to their next state with each press, as a column that is sorted up and then down. */
const STEPPED = 'th *, [role=columnheader] *, [aria-pressed], [aria-expanded], [role=switch], [role=checkbox]';

/** Those with an icon alone step, zoom or undo, which is often wanted twice. */
const isPressedOnce = (button: Element | null): boolean =>
  button !== null && !button.matches(STEPPED) && (button.hasAttribute('data-once') || button.textContent.trim() !== '');

/** The style `no-hasty-clicks` holds off the pointer for a moment. */
const isHold = (animation: Animation): boolean => (animation as CSSAnimation).animationName === 'ignore-pointer';

/**
 * A quick series that was begun before a question came can outlast its first moment. So each press in that moment begins
 * it anew. The browser's own count of clicks is no help: it starts again after three.
 */
function prolongHolds(): void {
  for (const hold of document.getAnimations().filter(isHold)) hold.currentTime = 0;
}

let lastPress: { button: Element; at: number } | undefined;

/** Keys count no clicks. An Enter in a field clicks its form's button as well, and may do so for each of many entries. */
function isPressedAgain(button: Element | null, at: number): boolean {
  if (!button || button !== document.activeElement) return false;
  const isAgain = lastPress?.button === button && at - lastPress.at < PAUSE_MS;
  lastPress = { button, at };
  return isAgain;
}

function isHasty({ target, detail, timeStamp }: MouseEvent): boolean {
  const button = (target as Element).closest('button');
  const isSecond = detail > 1 || (detail === 0 && isPressedAgain(button, timeStamp));
  if (isSecond && isPressedOnce(button)) return true;
  const question = button?.closest('.no-hasty-clicks');
  if (!question || detail > 0) return false;
  // The pointer is held off by the style, and keys are not.
  const isJustHere = question.getAnimations().some(isHold);
  if (isJustHere) prolongHolds();
  else answeredByKeyAt = timeStamp;
  return isJustHere;
}

/** An answer gives the focus on, mostly to a message, which a second press would send. */
const isLeftOfAnswer = ({ key, timeStamp, target }: KeyboardEvent): boolean =>
  key === 'Enter' && timeStamp - answeredByKeyAt < PAUSE_MS && !(target as Element).closest('.no-hasty-clicks');

/**
 * A double click begins work once, and a press that was meant for one question never answers the next, which has taken
 * its place. Answers how to end this.
 */
export function ignoreHastyPresses(): () => void {
  const end = new AbortController();
  const options = { capture: true, signal: end.signal };
  const ignore = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const takeKey = (event: KeyboardEvent) => {
    // Who has done something else since, as closing what the button opened, means it once more.
    if (!['Enter', ' '].includes(event.key)) lastPress = undefined;
    // Held down, it would press again and again.
    const isHeld = event.repeat && event.key === 'Enter';
    if (isLeftOfAnswer(event)) {
      // A series can go on for longer than the pause.
      answeredByKeyAt = event.timeStamp;
      ignore(event);
    } else if (isHeld && isPressedOnce((event.target as Element).closest('button'))) event.preventDefault();
  };
  addEventListener('pointerdown', prolongHolds, options);
  addEventListener('click', (event) => isHasty(event) && ignore(event), options);
  addEventListener('keydown', takeKey, options);
  // Who has written since means the message.
  addEventListener('input', () => (answeredByKeyAt = -PAUSE_MS), options);
  return () => end.abort();
}
