import type { MouseEvent } from 'react';

/**
 * For the `onClickCapture` of buttons that begin or end work, or of what holds them. The second half of a double click
 * would begin it once more, or press the "Stop" that has taken the button's place.
 */
export function takeFirstClick(event: MouseEvent): void {
  if (event.detail > 1) event.stopPropagation();
}
