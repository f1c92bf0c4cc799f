/*
 * Gives the components below it the current place in the application and the functions to change
 * it. A route is parsed first; actions then go to `onAction` and the others to the
 * `PanelNavigator`. The place is not kept here but derived from the route of the focused panel in
 * the store, so it follows changes that others make there too. Requests that come through
 * `onNavigate` take the same path as those from the context.
 */
import { useAtomValue, useStore } from 'jotai';
import { createContext, useCallback, useContext, useEffect, useMemo, useState, type ReactNode } from 'react';
import { DEFAULT_NAVIGATION_STATE, type NavigationState } from '../../shared/navigation-state.ts';
import { buildRouteFromNavigationState, parseRouteToNavigationState } from '../../shared/route-navigation.ts';
import { parseRoute, type ParsedRoute } from '../../shared/route-parser.ts';
import type { Route } from '../../shared/routes.ts';
import { airOpenAtom } from '../atoms/air.ts';
import { focusedPanelRouteAtom } from '../atoms/panel-stack.ts';
import { mayLeavePage } from '../components/ui/leave-page.ts';
import { onNavigate, uncoverPage, type NavigateOptions } from '../lib/navigate.ts';
import { PanelNavigator } from '../lib/navigation/panel-navigator.ts';
import { useLatest } from '../lib/use-latest.ts';

export type { NavigateOptions };

interface NavigationContextValue {
  navigate: (route: Route, options?: NavigateOptions) => void;
  navigationState: NavigationState;
  canGoBack: boolean;
  canGoForward: boolean;
  goBack: () => void;
  goForward: () => void;
  /** Opens a session and keeps the list as it is filtered. */
  navigateToSession: (sessionId: string) => void;
  /** Opens a source, or their list, and keeps the type that it is filtered by. */
  navigateToSource: (sourceSlug?: string) => void;
}

export const NavigationContext = createContext<NavigationContextValue | null>(null);

/**
 * Throws outside a provider, so callers needn't handle null.
 */
export function useNavigation(): NavigationContextValue {
  const navigation = useContext(NavigationContext);
  if (!navigation) throw new Error('useNavigation must be used within NavigationProvider');
  return navigation;
}

export const useNavigationState = (): NavigationState => useNavigation().navigationState;

interface NavigationProviderProps {
  workspaceId: string;
  workspaceSlug?: string;
  /** A narrow window shows a list by itself; a wide one always has an item open beside it. */
  isCompact: boolean;
  onAction: (action: ParsedRoute, options?: NavigateOptions) => void;
  children: ReactNode;
}

/** Mounted once the sessions are listed, since a bare list in the address opens one of them. */
export function NavigationProvider(props: NavigationProviderProps) {
  const { workspaceId, workspaceSlug, isCompact, onAction, children } = props;
  const store = useStore();
  const isCompactNow = useLatest(isCompact);
  // The history belongs to this object, so one made on each render would lose it.
  const panels = useMemo(
    () => new PanelNavigator({ store, workspaceId, workspaceSlug, isCompact: isCompactNow, mayLeavePage }),
    [store, workspaceId, workspaceSlug, isCompactNow],
  );
  // Before the children are drawn, which need a panel to show.
  useState(() => panels.restore(location.search));
  // Copies of what the history says, as a change inside that object alone would not redraw the
  // buttons.
  const [canGoBack, setCanGoBack] = useState(false);
  const [canGoForward, setCanGoForward] = useState(false);
  useEffect(
    () =>
      panels.start(() => {
        setCanGoBack(panels.history.canGoBack());
        setCanGoForward(panels.history.canGoForward());
      }),
    [panels],
  );

  const navigate = useCallback(
    (route: Route, options: NavigateOptions = {}) => {
      const parsed = parseRoute(route);
      // An invalid route changes nothing on the screen and is only logged. For a valid one, what
      // may cover the page goes first, whether an action or a panel follows.
      if (parsed) {
        store.set(airOpenAtom, false);
        uncoverPage();
      }
      if (!parsed) console.warn('[Navigation] Invalid route:', route);
      else if (parsed.type === 'action') onAction(parsed, options);
      else panels.show(route, options);
    },
    [store, panels, onAction],
  );
  // What `onNavigate` returns serves as the cleanup, so an outdated `navigate` is taken back
  // before the new one is registered.
  useEffect(() => onNavigate(navigate), [navigate]);

  const route = useAtomValue(focusedPanelRouteAtom);
  // No route, or one that can't be parsed, gives the default, so consumers always have a state.
  const navigationState = useMemo(
    () => (route && parseRouteToNavigationState(route)) || DEFAULT_NAVIGATION_STATE,
    [route],
  );
  // Kept until one of its parts changes, since a new object would redraw all consumers of the
  // context.
  const value = useMemo<NavigationContextValue>(() => {
    // Coming from sources or elsewhere there is no session filter to keep, so the session opens in
    // the list of all.
    const filter =
      navigationState.navigator === 'sessions' ? navigationState.filter : ({ kind: 'allSessions' } as const);
    // `goBack` and `goForward` are handed over detached from the history, so they must work
    // without `this`.
    return {
      navigate,
      navigationState,
      canGoBack,
      canGoForward,
      goBack: panels.history.goBack,
      goForward: panels.history.goForward,
      navigateToSession: (sessionId) =>
        navigate(
          buildRouteFromNavigationState({ navigator: 'sessions', filter, details: { type: 'session', sessionId } }),
        ),
      // Without a slug the details are null, which stands for the list alone. A filter is kept
      // only when coming from the sources.
      navigateToSource: (sourceSlug) =>
        navigate(
          buildRouteFromNavigationState({
            navigator: 'sources',
            filter: navigationState.navigator === 'sources' ? navigationState.filter : undefined,
            details: sourceSlug ? { type: 'source', sourceSlug } : null,
          }),
        ),
    };
  }, [navigate, navigationState, panels, canGoBack, canGoForward]);
  return <NavigationContext value={value}>{children}</NavigationContext>;
}
