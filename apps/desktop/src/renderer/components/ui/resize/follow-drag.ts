import type { PointerEvent as ReactPointerEvent } from 'react';

/**
 * Follows a press until it is let go, and tells how far the pointer is from where it began.
 * The pointer is captured, since the document hears nothing of it over a frame.
 */
export function followDrag(
  press: ReactPointerEvent<HTMLElement>,
  onMove: (x: number, y: number) => void,
  onEnd?: () => void,
): void {
  if (press.button !== 0) return;
  press.preventDefault();
  const { currentTarget: handle, clientX, clientY } = press;
  const move = (event: PointerEvent) => onMove(event.clientX - clientX, event.clientY - clientY);
  const end = () => {
    handle.removeEventListener('pointermove', move);
    onEnd?.();
  };
  handle.setPointerCapture(press.pointerId);
  handle.addEventListener('pointermove', move);
  handle.addEventListener('lostpointercapture', end, { once: true });
}
