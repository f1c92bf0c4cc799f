import { useState, type FocusEvent, type KeyboardEvent } from 'react';
import { focusNavigator, useZoneRef } from '../../../lib/focus/focus-zones.ts';
import { stepThrough } from '../../../lib/sidebar/sidebar-items.ts';

const entryIdOf = (target: EventTarget): string | undefined => (target as HTMLElement).dataset.sidebarItem;

/** The sidebar is one stop for Tab, and the arrows walk it. Coming back, the focus returns to where it was. */
export function useSidebarKeys(order: readonly string[]) {
  const [lastId, setLastId] = useState<string>();
  const tabStopId = lastId !== undefined && order.includes(lastId) ? lastId : order[0];
  const focus = (id: string | undefined): void => {
    const entries = zoneRef.current?.querySelectorAll<HTMLElement>('[data-sidebar-item]') ?? [];
    [...entries].find((entry) => entryIdOf(entry) === id)?.focus();
  };
  const zoneRef = useZoneRef<HTMLElement>({ zoneId: 'sidebar', focusFirst: () => focus(tabStopId) });

  const onKeyDown = (event: KeyboardEvent) => {
    // React hands up the keys of an entry's menu as well.
    const id = entryIdOf(event.target);
    if (id === undefined || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return;
    const next = stepThrough(order, id, event.key);
    if (next !== undefined) focus(next);
    else if (event.key === 'ArrowRight') focusNavigator();
    else if (event.key !== 'ArrowLeft') return;
    event.preventDefault();
  };
  const onFocus = (event: FocusEvent) => setLastId(entryIdOf(event.target) ?? lastId);
  return { tabStopId, zoneProps: { ref: zoneRef, onKeyDown, onFocus } };
}
