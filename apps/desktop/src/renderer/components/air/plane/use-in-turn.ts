import { startTransition, useEffect, useState } from 'react';

/** In the order in which they asked. */
const waiting = new Set<() => void>();
let frame: number | undefined;

function serveNext(): void {
  const [next] = waiting;
  frame = next && requestAnimationFrame(serveNext);
  if (!next) return;
  waiting.delete(next);
  startTransition(next);
}

/**
 * Turns true some frames after it is wanted, for one caller in each: many whole cards at once would make a move jerk.
 */
export function useInTurn(isWanted: boolean, isUrgent: boolean): boolean {
  const [isServed, setServed] = useState(false);
  if (isServed && !isWanted) setServed(false);
  if (!isServed && isWanted && isUrgent) setServed(true);
  useEffect(() => {
    if (!isWanted || isServed) return undefined;
    const serve = () => setServed(true);
    waiting.add(serve);
    frame ??= requestAnimationFrame(serveNext);
    return () => void waiting.delete(serve);
  }, [isWanted, isServed]);
  return isWanted && (isServed || isUrgent);
}
