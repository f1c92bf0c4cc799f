import { isFocusFree } from '@velto/ui/focus';
import { useEffect } from 'react';
import { isDetailNavState } from '../../../shared/navigation-state.ts';
import { useNavigationState } from '../../context/NavigationContext.tsx';
import { focusZone, isZoneInView, whenInView } from '../../lib/focus/focus-zones.ts';
import { isBoardState } from '../../lib/navigation/page-id.ts';

/**
 * What had the focus went with the screen before, or lies under the canvas. Tab would begin at the far end of the window,
 * so whoever comes to another screen is at its beginning: the open page, or the list where nothing is open.
 */
export function useArrival(isCovered: boolean): void {
  const state = useNavigationState();
  useEffect(() => {
    if (isCovered || !isFocusFree()) return undefined;
    if (isZoneInView('chat')) focusZone('chat');
    if (isDetailNavState(state) || isBoardState(state)) return undefined;
    const holder = document.activeElement;
    return whenInView('navigator', () => document.activeElement === holder && focusZone('navigator'));
  }, [isCovered, state]);
}
