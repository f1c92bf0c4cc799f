import type { RefObject } from 'react';
import { dispatchFocusInputEvent } from '../../../lib/focus/focus-input.ts';
import { useZoneRef } from '../../../lib/focus/focus-zones.ts';

/** The focused panel is the zone after the list, whichever page it shows. */
export function usePageZone(isFocused: boolean): RefObject<HTMLElement | null> {
  const focusFirst = (): void => {
    const panel = zoneRef.current;
    // The actions on a selection lie over the page.
    const batchAction = panel?.querySelector<HTMLElement>('[data-focus-zone="navigator"] button');
    if (batchAction) return batchAction.focus();
    // No other key leads to what stands before the composer. Its fields are a Tab away: who means to write still can.
    const question = [...(panel?.querySelectorAll<HTMLElement>('[data-asks]') ?? [])].at(-1);
    if (question && !question.contains(document.activeElement)) return question.focus();
    panel?.focus({ preventScroll: true });
    // A page with a composer takes the focus on from there.
    dispatchFocusInputEvent();
  };
  const zoneRef = useZoneRef<HTMLElement>({ zoneId: 'chat', enabled: isFocused, focusFirst });
  return zoneRef;
}
