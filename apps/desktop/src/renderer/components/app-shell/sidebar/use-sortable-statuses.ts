import { useRef, useState, type PointerEvent } from 'react';
import { flushSync } from 'react-dom';
import { reportError } from '../../../lib/error-reporter.ts';
import type { SidebarState } from './SidebarButton.tsx';

type Loaded = Pick<SidebarState, 'SortableStatuses'>;

/**
 * What dragging needs is loaded once a mouse comes near, and not with the window. It replaces the entries' elements, so
 * it takes over only while no button is down: between press and release it would swallow the click.
 */
export function useSortableStatuses() {
  const [inUse, setInUse] = useState<Loaded>({});
  const loaded = useRef<Loaded>(undefined);
  const onPointerMove = ({ pointerType, buttons, currentTarget }: PointerEvent) => {
    if (inUse.SortableStatuses || pointerType !== 'mouse' || buttons !== 0) return;
    const ready = loaded.current;
    if (ready?.SortableStatuses) flushSync(() => setInUse(ready));
    if (ready) return;
    loaded.current = {};
    import('./SortableStatusList.tsx').then(({ SortableStatusList }) => {
      const arrived = { SortableStatuses: SortableStatusList };
      loaded.current = arrived;
      // At once if possible: the next move may be the last before a click, which would wait for it.
      if (!currentTarget.matches(':active')) flushSync(() => setInUse(arrived));
    }, reportError);
  };
  return { ...inUse, onPointerMove };
}
