const PAUSE_MS = 500;
let lastByKey = -PAUSE_MS;

/** They go on to their next state with each press, as a column that is sorted up and then down. */
const STEPPED = 'th *, [role=columnheader] *, [aria-pressed], [aria-expanded], [role=switch], [role=checkbox]';

/** Those with an icon alone step, zoom or undo, which is often wanted twice. */
const isPressedOnce = (button: Element | null): boolean =>
  button !== null && !button.matches(STEPPED) && (button.hasAttribute('data-once') || button.textContent.trim() !== '');

/** The style `no-hasty-clicks` holds off the pointer for a moment. */
const isJustHere = (question: Element): boolean =>
  question.getAnimations().some((animation) => (animation as CSSAnimation).animationName === 'ignore-pointer');

/** Keys count no clicks. */
function isKeyPressedAgain({ detail, timeStamp }: MouseEvent): boolean {
  if (detail > 0) return false;
  const isAgain = timeStamp - lastByKey < PAUSE_MS;
  lastByKey = timeStamp;
  return isAgain;
}

function isHasty(click: MouseEvent): boolean {
  const target = click.target as Element;
  const question = target.closest('.no-hasty-clicks');
  // The browser counts on when another button has come below the pointer.
  if (click.detail > 1) return question !== null || isPressedOnce(target.closest('button'));
  return question !== null && (isKeyPressedAgain(click) || isJustHere(question));
}

/**
 * A double click begins work once, and a press that was meant for one question never answers the next, which has taken
 * its place.
 */
export function ignoreHastyPresses(): void {
  addEventListener(
    'click',
    (event) => {
      if (!isHasty(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
  // Held down, it would press again and again.
  addEventListener(
    'keydown',
    (event) => {
      const isHeld = event.repeat && event.key === 'Enter';
      if (isHeld && isPressedOnce((event.target as Element).closest('button'))) event.preventDefault();
    },
    { capture: true },
  );
}
