import type { PointerEvent as ReactPointerEvent } from 'react';

/** Pointers and measured boxes count in pixels of the screen; styles in those of the page, which the user may zoom. */
const pageZoom = (): number => document.documentElement.currentCSSZoom || 1;

/** Where an element stands, in the pixels that a drag is told in. */
export function pageBoxOf(element: Element): DOMRect {
  const { x, y, width, height } = element.getBoundingClientRect();
  const zoom = pageZoom();
  return new DOMRect(x / zoom, y / zoom, width / zoom, height / zoom);
}

/**
 * Follows a press until it is let go, and tells how far the pointer is from where it began, in pixels of the page.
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
  const zoom = pageZoom();
  const move = (event: PointerEvent) => onMove((event.clientX - clientX) / zoom, (event.clientY - clientY) / zoom);
  const end = () => {
    handle.removeEventListener('pointermove', move);
    onEnd?.();
  };
  handle.setPointerCapture(press.pointerId);
  handle.addEventListener('pointermove', move);
  handle.addEventListener('lostpointercapture', end, { once: true });
}
