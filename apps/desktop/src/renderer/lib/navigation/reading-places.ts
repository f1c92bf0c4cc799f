const MAX_PLACES = 100;

let isReturning = false;

/** Told by the window's history: a step back or forward returns to a page, any other navigation opens it anew. */
export const noteArrival = (how: 'returning' | 'anew'): void => void (isReturning = how === 'returning');

/** Where the reader left each of the last pages of one kind. */
export function createReadingPlaces<Place>() {
  const places = new Map<string, Place>();
  return {
    /** No place: the page was left where it opens anyway. */
    leave(pageId: string, place: Place | undefined): void {
      places.delete(pageId);
      if (place !== undefined) places.set(pageId, place);
      if (places.size > MAX_PLACES) places.delete(places.keys().next().value!);
    },
    recall: (pageId: string): Place | undefined => (isReturning ? places.get(pageId) : undefined),
  };
}
