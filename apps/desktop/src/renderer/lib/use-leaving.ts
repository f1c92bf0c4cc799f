import { useEffect, useState } from 'react';

/**
 * The items, and for `ms` also those that have just gone, in their old places: long enough to draw their way out.
 * An item must stay the same object while the caller draws again.
 */
export function useLeaving<Item>(items: readonly Item[], keyOf: (item: Item) => string, ms: number) {
  const [drawn, setDrawn] = useState(items);
  const present = new Set(items.map(keyOf));
  const all = [...items];
  for (const [index, item] of drawn.entries()) if (!present.has(keyOf(item))) all.splice(index, 0, item);
  if (all.length !== drawn.length || all.some((item, index) => item !== drawn[index])) setDrawn(all);

  const entries = all.map((item) => ({ item, isLeaving: !present.has(keyOf(item)) }));
  const leavers = JSON.stringify(all.map(keyOf).filter((key) => !present.has(key)));
  useEffect(() => {
    if (leavers === '[]') return undefined;
    // Entries that stay are put back by the next drawing.
    const timer = setTimeout(() => setDrawn([]), ms);
    return () => clearTimeout(timer);
  }, [leavers, ms]);
  return entries;
}

/** The same for one thing that is there or not. */
export const useLeavingOne = <Item>(item: Item | null | undefined | false, ms: number) =>
  useLeaving<Item>(item ? [item] : [], () => 'one', ms)[0];
