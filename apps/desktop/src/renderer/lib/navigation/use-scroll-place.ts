import { useLayoutEffect, type RefObject } from 'react';
import { createReadingPlaces } from './reading-places.ts';

interface ScrollPlace {
  scrollTop: number;
  scrollLeft: number;
}

const places = createReadingPlaces<ScrollPlace>();
const SIGNS_OF_THE_READER = ['wheel', 'pointerdown', 'keydown'];

/** Content may come piece by piece: it is followed until the place is there or the reader acts. */
function scrollOnceThere(viewport: HTMLElement, place: ScrollPlace): () => void {
  const listening = new AbortController();
  const observer = new ResizeObserver(() => {
    Object.assign(viewport, place);
    if (viewport.scrollTop >= place.scrollTop - 1) stop();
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

/** Back and Forward find the element scrolled as it was left. `placeId` names what it shows. */
export function useScrollPlace(viewport: RefObject<HTMLElement | null>, placeId: string | undefined): void {
  useLayoutEffect(() => {
    const element = viewport.current;
    if (!element || !placeId) return undefined;
    let place = places.recall(placeId);
    const stop = place && scrollOnceThere(element, place);
    // Noted as it moves: when it is left it may hold the next content already, and asking would lay that out.
    const note = () => void (place = { scrollTop: element.scrollTop, scrollLeft: element.scrollLeft });
    element.addEventListener('scroll', note, { passive: true });
    return () => {
      stop?.();
      element.removeEventListener('scroll', note);
      places.leave(placeId, place);
    };
  }, [viewport, placeId]);
}
