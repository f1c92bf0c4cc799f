import { useCallback, useState } from 'react';
import * as storage from '../../lib/storage.ts';

/** Remembers the sizes of a group of panels. Those of a group with another number of panels don't count. */
export function useResizablePanels(key: string, defaultSizes: number[]) {
  const [layout, setLayout] = useState(() => {
    const stored = storage.get<unknown>(storage.KEYS.panelLayout, null, key);
    return Array.isArray(stored) && stored.length === defaultSizes.length ? (stored as number[]) : defaultSizes;
  });
  const onLayoutChange = useCallback(
    (sizes: number[]) => {
      setLayout(sizes);
      storage.set(storage.KEYS.panelLayout, sizes, key);
    },
    [key],
  );
  return { layout, onLayoutChange };
}
