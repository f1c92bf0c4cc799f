import { takeFocus } from '@velto/ui/focus';
import { useEffect, useRef } from 'react';
import { DEFAULT_NAVIGATION_STATE, withoutDetails } from '../../../shared/navigation-state.ts';
import { buildRouteFromNavigationState } from '../../../shared/route-navigation.ts';
import type { Route } from '../../../shared/routes.ts';
import { useAction, useActionRegistry } from '../../actions/registry.tsx';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useNavigation } from '../../context/NavigationContext.tsx';
import { bringIntoView, isZoneInView, onZoneWanted } from '../../lib/focus/focus-zones.ts';
import { findOpenModal, isInReach } from '../../lib/focus/overlays.ts';
import { isBoardState } from '../../lib/navigation/page-id.ts';
import { useLatest } from '../../lib/use-latest.ts';
import type { ShellLayout } from './use-shell-layout.ts';

/** A page without a list beside it, such as the board, can have a search of its own. */
const findPageSearch = (): HTMLInputElement | undefined =>
  [...document.querySelectorAll<HTMLInputElement>('[data-panel-role=content] [type=search]')].find(isInReach);

/** A key that leads to a column opens it where the window has no room for it, or has put it away. */
export function useFoldedZones({ isFocusMode, toggleFocusMode, toggleSidebar }: ShellLayout): void {
  const { isCompactMode } = useAppShellContext();
  const { navigate, navigationState } = useNavigation();
  const registry = useActionRegistry();
  const showList = () => {
    if (isFocusMode) toggleFocusMode();
    const state = isBoardState(navigationState) ? DEFAULT_NAVIGATION_STATE : withoutDetails(navigationState);
    if (isCompactMode || isBoardState(navigationState))
      navigate(buildRouteFromNavigationState(state), { skipAutoSelect: isCompactMode });
  };
  // In a narrow window the list takes the place of the page that one comes from.
  const lastPage = useRef<Route>(undefined);
  useEffect(() => {
    const route = buildRouteFromNavigationState(navigationState);
    if (route !== buildRouteFromNavigationState(withoutDetails(navigationState))) lastPage.current = route;
  }, [navigationState]);
  const showPage = () => lastPage.current && navigate(lastPage.current);
  const latest = useLatest({ sidebar: toggleSidebar, navigator: showList, chat: showPage });
  useEffect(() => onZoneWanted((zone) => latest()[zone]()), [latest]);
  const search = () => {
    const field = findPageSearch();
    if (!field) return bringIntoView('navigator', () => registry.execute('app.search'));
    takeFocus(field);
    field.select();
  };
  useAction('app.search', search, { enabled: () => !isZoneInView('navigator') && !findOpenModal() });
}
