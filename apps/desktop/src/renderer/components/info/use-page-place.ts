import { useLayoutEffect, useRef, type RefObject } from 'react';
import { usePanel } from '../../context/PanelContext.tsx';
import { createReadingPlaces } from '../../lib/navigation/reading-places.ts';

const places = createReadingPlaces<number>();
const SIGNS_OF_THE_READER = ['wheel', 'pointerdown', 'keydown'];

/** A page's sections may come one after the other: it follows them until the place is there or the reader acts. */
function scrollOnceThere(viewport: HTMLElement, top: number): () => void {
  const listening = new AbortController();
  const observer = new ResizeObserver(() => {
    viewport.scrollTop = top;
    if (viewport.scrollTop >= top - 1) stop();
  });
  const stop = () => {
    observer.disconnect();
    listening.abort();
  };
  for (const content of viewport.children) observer.observe(content);
  for (const sign of SIGNS_OF_THE_READER) {
    viewport.addEventListener(sign, stop, { passive: true, signal: listening.signal });
  }
  return stop;
}

/** For the element that scrolls a panel's page: Back and Forward find it where it was left. */
export function usePagePlace(): RefObject<HTMLDivElement | null> {
  const { route } = usePanel();
  const viewport = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = viewport.current;
    if (!element || !route) return undefined;
    const top = places.recall(route);
    const stop = top ? scrollOnceThere(element, top) : undefined;
    return () => {
      stop?.();
      places.leave(route, element.scrollTop);
    };
  }, [route]);
  return viewport;
}
