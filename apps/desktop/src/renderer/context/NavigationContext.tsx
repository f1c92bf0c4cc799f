import { useAtomValue, useStore } from 'jotai';
import { createContext, useCallback, useContext, useEffect, useMemo, useRef, useState, type ReactNode } from 'react';
import { DEFAULT_NAVIGATION_STATE, type NavigationState } from '../../shared/navigation-state.ts';
import { buildRouteFromNavigationState, parseRouteToNavigationState } from '../../shared/route-navigation.ts';
import { parseRoute, type ParsedRoute } from '../../shared/route-parser.ts';
import type { Route } from '../../shared/routes.ts';
import {
  focusedPanelIndexAtom,
  focusedPanelRouteAtom,
  panelStackAtom,
  pushPanelAtom,
  reconcilePanelStackAtom,
  updateFocusedPanelRouteAtom,
} from '../atoms/panel-stack.ts';
import { sessionIdsAtom, sessionMetaMapAtom } from '../atoms/sessions.ts';
import { onNavigate, type NavigateOptions } from '../lib/navigate.ts';
import { resolveAutoSelection } from '../lib/sessions/auto-selection.ts';
import { get, KEYS, set } from '../lib/storage.ts';
import { useLatest } from '../lib/use-latest.ts';
import { asksForStartPage, readAddress, writeAddress } from '../lib/window-address.ts';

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
}

export const NavigationContext = createContext<NavigationContextValue | null>(null);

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

type Store = ReturnType<typeof useStore>;

function resolveRoute(store: Store, workspaceId: string, state: NavigationState, skipAutoSelect: boolean): string {
  const resolved = resolveAutoSelection(state, {
    sessions: store.get(sessionMetaMapAtom),
    sessionIds: store.get(sessionIdsAtom),
    lastSelectedSessionId: get<string | null>(KEYS.lastSelectedSessionId, null, workspaceId),
    skipAutoSelect,
  });
  if (resolved.navigator === 'sessions' && resolved.details) {
    set(KEYS.lastSelectedSessionId, resolved.details.sessionId, workspaceId);
  }
  return buildRouteFromNavigationState(resolved);
}

/** Keeps address and history in step with the panels: a changed route or focus is an entry, a new width is not. */
function useWindowHistory(workspaceSlug: string | undefined, restore: (search: string) => void) {
  const store = useStore();
  const [position, setPosition] = useState({ current: 0, last: 0 });
  const latest = useRef(position);
  const recorded = useRef('');
  useEffect(() => {
    const moveTo = (current: number, last: number) => {
      latest.current = { current, last };
      setPosition(latest.current);
    };
    const record = () => {
      const panels = store.get(panelStackAtom);
      const focusedIndex = store.get(focusedPanelIndexAtom);
      const search = writeAddress(location.search, { workspaceSlug, panels, focusedIndex });
      if (workspaceSlug) set(KEYS.workspaceUrl, search, workspaceSlug);
      const key = [...panels.map(({ route }) => route), focusedIndex].join('|');
      if (key === recorded.current) return;
      const isFirst = recorded.current === '';
      recorded.current = key;
      if (isFirst) return history.replaceState({ seq: 0 }, '', search);
      const next = latest.current.current + 1;
      history.pushState({ seq: next }, '', search);
      return moveTo(next, next);
    };
    const travel = (event: PopStateEvent) => {
      const seq = (event.state as { seq?: number } | null)?.seq ?? 0;
      moveTo(seq, Math.max(latest.current.last, seq));
      const { panels, focusedIndex } = readAddress(location.search);
      recorded.current = [...panels.map(({ route }) => route), focusedIndex].join('|');
      restore(location.search);
    };
    record();
    const unsubscribes = [store.sub(panelStackAtom, record), store.sub(focusedPanelIndexAtom, record)];
    window.addEventListener('popstate', travel);
    return () => {
      for (const unsubscribe of unsubscribes) unsubscribe();
      window.removeEventListener('popstate', travel);
    };
  }, [store, workspaceSlug, restore]);
  return { canGoBack: position.current > 0, canGoForward: position.current < position.last };
}

/** Mounted once the sessions are listed, since an address can only be restored among sessions that are known. */
export function NavigationProvider(props: NavigationProviderProps) {
  const { workspaceId, workspaceSlug, isCompact, onAction, children } = props;
  const store = useStore();
  const isCompactNow = useLatest(isCompact);

  const restore = useCallback(
    (search: string) => {
      const { panels, focusedIndex } = readAddress(search);
      const entries = panels.flatMap(({ route, proportion }) => {
        const state = parseRouteToNavigationState(route);
        return state ? [{ route: resolveRoute(store, workspaceId, state, isCompactNow()), proportion }] : [];
      });
      const start = {
        route: resolveRoute(store, workspaceId, DEFAULT_NAVIGATION_STATE, isCompactNow() || asksForStartPage(search)),
        proportion: 1,
      };
      store.set(reconcilePanelStackAtom, { entries: entries.length > 0 ? entries : [start], focusedIndex });
    },
    [store, workspaceId, isCompactNow],
  );
  // Before the children are drawn, which need a panel to show.
  useState(() => restore(location.search));
  const { canGoBack, canGoForward } = useWindowHistory(workspaceSlug, restore);

  const navigate = useCallback(
    (route: Route, options: NavigateOptions = {}) => {
      const parsed = parseRoute(route);
      if (!parsed) return console.warn('[Navigation] Invalid route:', route);
      if (parsed.type === 'action') return onAction(parsed, options);
      if (options.newPanel) return store.set(pushPanelAtom, { route });
      const state = parseRouteToNavigationState(route);
      if (!state) return undefined;
      const skips = options.skipAutoSelect ?? isCompactNow();
      return store.set(updateFocusedPanelRouteAtom, resolveRoute(store, workspaceId, state, skips));
    },
    [store, workspaceId, onAction, isCompactNow],
  );

  useEffect(() => onNavigate(navigate), [navigate]);

  const route = useAtomValue(focusedPanelRouteAtom);
  const navigationState = useMemo(
    () => (route && parseRouteToNavigationState(route)) || DEFAULT_NAVIGATION_STATE,
    [route],
  );
  const value = useMemo<NavigationContextValue>(() => {
    const filter =
      navigationState.navigator === 'sessions' ? navigationState.filter : ({ kind: 'allSessions' } as const);
    return {
      navigate,
      navigationState,
      canGoBack,
      canGoForward,
      goBack: () => history.back(),
      goForward: () => history.forward(),
      navigateToSession: (sessionId) =>
        navigate(
          buildRouteFromNavigationState({ navigator: 'sessions', filter, details: { type: 'session', sessionId } }),
        ),
    };
  }, [navigate, navigationState, canGoBack, canGoForward]);
  return <NavigationContext value={value}>{children}</NavigationContext>;
}
