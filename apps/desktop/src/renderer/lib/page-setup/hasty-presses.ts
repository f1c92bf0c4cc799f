const PAUSE_MS = 500;
const SAME_PLACE_PX = 10;
let lastByKey = -PAUSE_MS;
let lastPress = { at: -PAUSE_MS, x: 0, y: 0 };
let isInSeries = false;

/** The browser's own count begins anew after three, and the fourth press would answer. */
function followSeries({ timeStamp: at, clientX: x, clientY: y }: MouseEvent): void {
  isInSeries = at - lastPress.at < PAUSE_MS && Math.hypot(x - lastPress.x, y - lastPress.y) < SAME_PLACE_PX;
  lastPress = { at, x, y };
}

/** Those with an icon alone step, zoom or undo, which is often wanted twice. */
const isPressedOnce = (button: Element | null): boolean =>
  button !== null && (button.hasAttribute('data-once') || button.textContent.trim() !== '');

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
  if (!question) return click.detail > 1 && isPressedOnce(target.closest('button'));
  return (click.detail > 0 && isInSeries) || isKeyPressedAgain(click) || isJustHere(question);
}

/**
 * A double click begins work once, and a press that was meant for one question never answers the next, which has taken
 * its place.
 */
export function ignoreHastyPresses(): void {
  const ignore = (event: MouseEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  addEventListener('pointerdown', followSeries, { capture: true });
  addEventListener('click', (event) => isHasty(event) && ignore(event), { capture: true });
  // A menu opens before the click: that of the mode would come where a question has just been answered.
  addEventListener(
    'mousedown',
    (event) => event.detail > 1 && (event.target as Element).closest('[aria-haspopup=menu]') && ignore(event),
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
