import type { MouseEvent } from 'react';

const DOUBLE_PRESS_MS = 500;
let lastPress: { place: EventTarget; at: number } | undefined;

/** Keys count no clicks. A key that is held down presses again and again. */
function isPressedAgain({ currentTarget: place, timeStamp: at }: MouseEvent): boolean {
  const isAgain = lastPress?.place === place && at - lastPress.at < DOUBLE_PRESS_MS;
  lastPress = { place, at };
  return isAgain;
}

/**
 * For the `onClickCapture` of buttons that begin or end work, or of what holds them. The second half of a double click
 * would begin it once more, or press the "Stop" that has taken the button's place.
 */
export function takeFirstClick(event: MouseEvent): void {
  if (event.detail > 1 || (event.detail === 0 && isPressedAgain(event))) event.stopPropagation();
}
