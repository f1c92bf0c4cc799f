import { startTransition, useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';

const waiting = new Map<HTMLElement, () => void>();
let frame: number | undefined;
/** React would join what starts before it is done, and draw it all without a pause once that has taken some seconds. */
let drawing: HTMLElement | undefined;
/** Of parts that were drawn before: whoever returns to a place in the middle finds it where it was. */
const heights = new Map<string, number>();
const MOST_HEIGHTS = 1000;

function distanceFromView(element: HTMLElement): number {
  const { top, bottom } = element.getBoundingClientRect();
  return Math.max(top - innerHeight, -bottom);
}

function drawNext(): void {
  frame = undefined;
  if (drawing || waiting.size === 0) return;
  const distances = Array.from(waiting.keys(), (element) => [distanceFromView(element), element] as const);
  const [, nearest] = distances.reduce((best, other) => (other[0] < best[0] ? other : best));
  drawing = nearest;
  startTransition(waiting.get(nearest)!);
}

function wait(element: HTMLElement, draw: () => void): () => void {
  waiting.set(element, draw);
  frame ??= requestAnimationFrame(drawNext);
  return () => {
    waiting.delete(element);
    if (drawing !== element) return;
    drawing = undefined;
    frame ??= requestAnimationFrame(drawNext);
  };
}

/**
 * A part of something so long that all of it at once would stall the window: one is drawn in each frame, that nearest
 * to the view first, and from then on the browser lays it out only near the view.
 */
export function InTurn({ name, height: usual, children }: { name: string; height: number; children: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  const [isDrawn, setDrawn] = useState(false);
  const height = heights.get(name) ?? usual;
  useLayoutEffect(() => {
    const element = place.current!;
    return () => {
      if (heights.size >= MOST_HEIGHTS) heights.clear();
      heights.set(name, element.offsetHeight);
    };
  }, [name]);
  useEffect(() => (isDrawn ? undefined : wait(place.current!, () => setDrawn(true))), [isDrawn]);
  return (
    <div
      ref={place}
      style={isDrawn ? { contentVisibility: 'auto', containIntrinsicHeight: `auto ${height}px` } : { height }}
    >
      {isDrawn && children}
    </div>
  );
}
