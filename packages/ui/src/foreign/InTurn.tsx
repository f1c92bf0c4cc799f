import { startTransition, useEffect, useLayoutEffect, useRef, useState, type ReactNode } from 'react';

interface Waiting {
  draw: () => void;
  /** How near to the view it has to come, in pixels. */
  within: number;
}

const waiting = new Map<HTMLElement, Waiting>();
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
  let least = Infinity;
  for (const [element, { within }] of waiting) {
    const distance = distanceFromView(element);
    if (distance >= least || distance > within) continue;
    least = distance;
    drawing = element;
  }
  if (drawing) startTransition(waiting.get(drawing)!.draw);
}

const lookAgain = (): void => void (frame ??= requestAnimationFrame(drawNext));

function stopLooking(): void {
  window.removeEventListener('scroll', lookAgain, { capture: true });
  if (frame !== undefined) cancelAnimationFrame(frame);
  frame = undefined;
}

function wait(element: HTMLElement, waits: Waiting): () => void {
  if (waiting.size === 0) window.addEventListener('scroll', lookAgain, { capture: true, passive: true });
  waiting.set(element, waits);
  lookAgain();
  return () => {
    waiting.delete(element);
    const wasDrawing = drawing === element;
    if (wasDrawing) drawing = undefined;
    if (waiting.size === 0) stopLooking();
    else if (wasDrawing) lookAgain();
  };
}

interface InTurnProps {
  name: string;
  height: number;
  /** For what may never be read: the distance from the view, in pixels, from which on it is left out. */
  within?: number;
  /** Draws it at once. */
  isWanted?: boolean;
  children: ReactNode;
}

/**
 * A part of something so long that all of it at once would stall the window: one is drawn in each frame, that nearest
 * to the view first, and from then on the browser lays it out only near the view.
 */
export function InTurn({ name, height: usual, within = Infinity, isWanted = false, children }: InTurnProps) {
  const place = useRef<HTMLDivElement>(null);
  const [isDrawn, setDrawn] = useState(isWanted);
  if (isWanted && !isDrawn) setDrawn(true);
  const height = heights.get(name) ?? usual;
  useLayoutEffect(() => {
    const element = place.current!;
    return () => {
      if (heights.size >= MOST_HEIGHTS) heights.clear();
      heights.set(name, element.offsetHeight);
    };
  }, [name]);
  useEffect(
    () => (isDrawn ? undefined : wait(place.current!, { draw: () => setDrawn(true), within })),
    [isDrawn, within],
  );
  return (
    <div
      ref={place}
      style={isDrawn ? { contentVisibility: 'auto', containIntrinsicHeight: `auto ${height}px` } : { height }}
    >
      {isDrawn && children}
    </div>
  );
}
