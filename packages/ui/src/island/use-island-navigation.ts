/*
 * Keeps a stack of view ids in React state and derives the shown view from its end.
 */
import { useMemo, useState } from 'react';

export interface IslandNavigation<View extends string> {
  /** Never empty; the last one is shown. */
  stack: readonly View[];
  current: View;
  canPop: boolean;
  push: (view: View) => void;
  pop: () => void;
  replace: (view: View) => void;
  reset: (view: View) => void;
}

export function useIslandNavigation<View extends string>(initial: View): IslandNavigation<View> {
  const [stack, setStack] = useState([initial]);
  return useMemo(
    () => ({
      stack,
      current: stack.at(-1)!,
      canPop: stack.length > 1,
      push: (view) => setStack((before) => [...before, view]),
      // Returns the same array at the last view, so React has no new state to render.
      pop: () => setStack((before) => (before.length > 1 ? before.slice(0, -1) : before)),
      // Swaps the top one: `['a', 'b']` with `c` becomes `['a', 'c']`.
      replace: (view) => setStack((before) => before.with(-1, view)),
      reset: (view) => setStack([view]),
    }),
    [stack],
  );
}
