import { isFocusFree } from '@velto/ui/focus';
import { useEffect } from 'react';
import { isDetailNavState, type NavigationState } from '../../../shared/navigation-state.ts';
import { useNavigationState } from '../../context/NavigationContext.tsx';
import { isPageUnasked } from '../../lib/focus/aim.ts';
import { focusZone, isZoneInView, whenInView } from '../../lib/focus/focus-zones.ts';
import { isBoardState } from '../../lib/navigation/page-id.ts';

/** At the open page, or at the list where nothing is open. Answers how to end the wait for that. */
function goToBeginning(state: NavigationState): (() => void) | undefined {
  if (isZoneInView('chat')) focusZone('chat');
  if (isDetailNavState(state) || isBoardState(state)) return undefined;
  const holder = document.activeElement;
  return whenInView('navigator', () => document.activeElement === holder && focusZone('navigator'));
}

const isOnPage = (): boolean => !isFocusFree() && document.activeElement!.closest('[data-panel-role=content]') !== null;

/**
 * What had the focus went with the screen before, or lies under the canvas. Tab would begin at the far end of the window,
 * so whoever comes to another screen is at its beginning, unless a field there has taken the focus.
 */
export function useArrival(isCovered: boolean): void {
  const state = useNavigationState();
  useEffect(() => {
    if (isCovered) return undefined;
    if (isFocusFree()) return goToBeginning(state);
    // The first field gives the focus on by itself, once a word that is being composed in it has ended.
    const popup = document.activeElement!.closest('body > :not(#root, #first-field)');
    if (!popup || isPageUnasked()) return undefined;
    let end: (() => void) | undefined;
    // A menu that has led here closes a moment later, and gives the focus back to its button.
    const timer = setTimeout(() => {
      if (!(popup.isConnected && popup.querySelector('[data-open]')) && !isOnPage()) end = goToBeginning(state);
    });
    return () => {
      clearTimeout(timer);
      end?.();
    };
  }, [isCovered, state]);
}
