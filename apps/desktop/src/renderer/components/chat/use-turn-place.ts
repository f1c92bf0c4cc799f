import { useLayoutEffect } from 'react';
import { createReadingPlaces } from '../../lib/navigation/reading-places.ts';

/** By a turn and not in pixels: other turns are drawn when the reader returns, and the chat may have grown. */
export interface TurnPlace {
  key: string;
  /** From the top of the view to the turn's. */
  offset: number;
}

const END_DISTANCE = 20;
const places = createReadingPlaces<TurnPlace>();

/** None for a reader at the end, who returns to the end. */
function findPlace(viewport: Element): TurnPlace | undefined {
  if (viewport.scrollHeight - viewport.scrollTop - viewport.clientHeight < END_DISTANCE) return undefined;
  const { top } = viewport.getBoundingClientRect();
  const turns = [...viewport.querySelectorAll<HTMLElement>('[data-turn-key]')];
  const first = turns.find((turn) => turn.getBoundingClientRect().bottom > top);
  return first && { key: first.dataset['turnKey']!, offset: first.getBoundingClientRect().top - top };
}

/** Back and Forward find a chat where it was left. */
export function useTurnPlace(sessionId: string, content: Element | null, returnTo: (place: TurnPlace) => void): void {
  useLayoutEffect(() => {
    const viewport = content?.parentElement;
    if (!viewport) return undefined;
    const place = places.recall(sessionId);
    if (place) returnTo(place);
    return () => places.leave(sessionId, findPlace(viewport));
  }, [sessionId, content, returnTo]);
}
