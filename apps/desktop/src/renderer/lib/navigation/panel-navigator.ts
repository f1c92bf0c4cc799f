/*
 * Turns routes and window addresses into the routes of the panels, and adjusts those when chats
 * are deleted or a list arrives late. A route is parsed into a navigation state, is given an item
 * to open unless it should stay bare, and is built into a route again for the store. A route for a
 * new panel skips this and is pushed as it came. The panels live in the store, and the chat last
 * in focus in storage. Changes of the store are followed only between `start` and the call of the
 * function it returns.
 */
import {
  DEFAULT_NAVIGATION_STATE,
  getSessionFilterKey,
  isDetailNavState,
  type NavigationState,
} from '../../../shared/navigation-state.ts';
import { buildRouteFromNavigationState, parseRouteToNavigationState } from '../../../shared/route-navigation.ts';
import { WORKSPACE_SCOPE, type ViewRoute } from '../../../shared/routes.ts';
import {
  closePanelAtom,
  focusedPanelRouteAtom,
  focusedSessionIdAtom,
  panelCountAtom,
  panelStackAtom,
  parseSessionIdFromRoute,
  pushPanelAtom,
  reconcilePanelStackAtom,
  updateFocusedPanelRouteAtom,
  type PanelTarget,
} from '../../atoms/panel-stack.ts';
import { viewFiltersAtomFamily } from '../../atoms/sessions/session-list.ts';
import { isListWholeAtom, sessionMetaMapAtom, type SessionMeta } from '../../atoms/sessions/sessions.ts';
import { scopedProjectIdAtom, settingsScopeAtom } from '../../atoms/shell.ts';
import { labelsAtom, skillsAtom, sourcesAtom, viewsAtom } from '../../atoms/entities/workspace-entities.ts';
import { noteUnaskedPage } from '../focus/aim.ts';
import type { NavigateOptions } from '../navigate.ts';
import { findNeighbour, resolveAutoSelection, type ListedIn } from '../sessions/auto-selection.ts';
import { createSessionMatcher, createViewEvaluator } from '../sessions/session-filter.ts';
import { get, KEYS, set } from '../storage.ts';
import { asksForStartPage, readAddress, readSettingsScope, wantedRoute } from './window-address.ts';
import { WindowHistory, type WindowHistoryOptions } from './window-history.ts';

interface PanelNavigatorOptions extends Omit<WindowHistoryOptions, 'restore' | 'isGone'> {
  /** A narrow window shows a list by itself; a wide one has an item open beside it. */
  isCompact: () => boolean;
}

/** Decides what the panels show: after a navigation, from the address, and when their item comes or goes. */
export class PanelNavigator {
  readonly history: WindowHistory;
  readonly #options: PanelNavigatorOptions;
  /**
   * Set by each `show` and read when sources or skills arrive, so that a list asked for without an
   * item isn't filled later.
   */
  #wantsBareList = false;

  constructor(options: PanelNavigatorOptions) {
    this.#options = options;
    this.history = new WindowHistory({
      ...options,
      restore: (search) => this.restore(search),
      isGone: (search) => {
        const { panels } = readAddress(search);
        // `every` is true for an empty list, so the length is checked first: an address without
        // panels isn't that of a gone chat.
        return panels.length > 0 && panels.every(this.#isOfGoneChat);
      },
    });
  }

  start(onMove: () => void): () => void {
    const { store } = this.#options;
    // A subscription doesn't tell the old value, so the last map is kept here. Deletions are found
    // by comparing the two, which needs a new map for each change, not the same one altered.
    let sessions = store.get(sessionMetaMapAtom);
    // Subscribing doesn't call the listener, so a chat already in focus is noted by hand.
    this.#noteShownChat();
    const stops = [
      store.sub(focusedSessionIdAtom, () => this.#noteShownChat()),
      this.history.start(onMove),
      store.sub(sourcesAtom, () => this.#fillBareList('sources')),
      store.sub(skillsAtom, () => this.#fillBareList('skills')),
      store.sub(sessionMetaMapAtom, () => {
        const before = sessions;
        sessions = store.get(sessionMetaMapAtom);
        this.#leaveDeletedChats(before, sessions);
        // Back may have led to nothing else.
        if (sessions.size < before.size) onMove();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  show(route: ViewRoute, { newPanel, targetLaneId, skipAutoSelect }: NavigateOptions): void {
    const { store, isCompact } = this.#options;
    this.#wantsBareList = skipAutoSelect === true;
    // The scope isn't part of the navigation state, so it is stored separately, before any panel
    // gets the route.
    if (route.endsWith(`?${WORKSPACE_SCOPE}`)) store.set(settingsScopeAtom, 'workspace');
    if (newPanel) return store.set(pushPanelAtom, { route, targetLaneId, intent: 'explicit' });
    const state = parseRouteToNavigationState(route);
    // An explicit `skipAutoSelect` wins over the width of the window: false opens an item even in
    // a narrow one. A route that can't be parsed changes no panel.
    if (state) store.set(updateFocusedPanelRouteAtom, this.#resolve(state, skipAutoSelect ?? isCompact()));
  }

  restore(search: string): void {
    const { store, isCompact } = this.#options;
    store.set(settingsScopeAtom, readSettingsScope(search));
    const { panels, focusedIndex } = readAddress(search);
    // What somebody asked for stays: they would write into another chat than they meant.
    const isAsked = wantedRoute(search) !== undefined;
    // Panels of deleted chats are dropped only if the address came from the history rather than
    // from a request.
    const found = panels.filter((panel) => isAsked || !this.#isOfGoneChat(panel));
    // A route that can't be parsed yields an empty array, which drops its panel.
    const entries = found.flatMap(({ route, proportion }) => {
      const state = parseRouteToNavigationState(route);
      return state ? [{ route: this.#resolve(state, isCompact()), proportion }] : [];
    });
    // There is always at least one panel: if none is left, the default state fills the window,
    // with an item open unless the window is narrow or the address asks for the start page.
    if (entries.length === 0) {
      const route = this.#resolve(DEFAULT_NAVIGATION_STATE, isCompact() || asksForStartPage(search));
      entries.push({ route, proportion: 1 });
    }
    store.set(reconcilePanelStackAtom, { entries, focusedIndex });
  }

  readonly #isOfGoneChat = ({ route }: PanelTarget): boolean => {
    const { store } = this.#options;
    const sessionId = parseSessionIdFromRoute(route);
    // While the list is still incomplete, a chat missing from it may yet arrive, so it counts as
    // gone only once the list is whole. Routes without a chat never do.
    return sessionId !== null && store.get(isListWholeAtom) && !store.get(sessionMetaMapAtom).has(sessionId);
  };

  /** However it came into focus: else a click on "All chats" would put another chat in its place. */
  #noteShownChat(): void {
    const { store, workspaceId } = this.#options;
    const sessionId = store.get(focusedSessionIdAtom);
    // Without a chat in focus the last one stays noted, which lets a later bare list return to it.
    // Each workspace has its own.
    if (sessionId) set(KEYS.lastSelectedSessionId, sessionId, workspaceId);
  }

  #resolve(state: NavigationState, staysBare: boolean): ViewRoute {
    const { store, workspaceId } = this.#options;
    // A bare state passes through unchanged; otherwise the last chat in focus and the current
    // lists are offered for the choice.
    const resolved = staysBare
      ? state
      : resolveAutoSelection(state, {
          sessions: store.get(sessionMetaMapAtom),
          listedIn: this.#listedIn,
          lastSelectedSessionId: get<string | null>(KEYS.lastSelectedSessionId, null, workspaceId),
          sources: store.get(sourcesAtom),
          skills: store.get(skillsAtom),
        });
    return buildRouteFromNavigationState(resolved);
  }

  /** A chat that opens by itself is one that the list beside it shows. */
  readonly #listedIn: ListedIn = (filter) => {
    const { store, workspaceId } = this.#options;
    // Labels, views, filters and project are read anew at each call, so the matcher reflects the
    // store at that moment.
    return createSessionMatcher(filter, {
      labelConfigs: store.get(labelsAtom),
      evaluateViews: createViewEvaluator(store.get(viewsAtom)),
      filters: store.get(viewFiltersAtomFamily(workspaceId))[getSessionFilterKey(filter)],
      projectId: store.get(scopedProjectIdAtom),
    });
  };

  /** The lists of sources and skills may arrive after the route that shows them. */
  #fillBareList(navigator: 'sources' | 'skills'): void {
    const { store, isCompact } = this.#options;
    const state = parseRouteToNavigationState(store.get(focusedPanelRouteAtom) ?? '');
    // Only the panel in focus is filled, and only if it shows this very list with nothing open. An
    // item that somebody has already opened is left alone when the list changes again.
    if (state?.navigator !== navigator || isDetailNavState(state) || this.#wantsBareList || isCompact()) return;
    this.history.amend(() => store.set(updateFocusedPanelRouteAtom, this.#resolve(state, false)));
  }

  #leaveDeletedChats(before: ReadonlyMap<string, SessionMeta>, now: ReadonlyMap<string, SessionMeta>): void {
    const { store, isCompact } = this.#options;
    // Runs over the panels as they were at the start, so closing one doesn't disturb the loop.
    for (const { id: panelId, route } of store.get(panelStackAtom)) {
      const state = parseRouteToNavigationState(route);
      if (state?.navigator !== 'sessions' || !state.details) continue;
      const goneId = state.details.sessionId;
      // Only a chat that was listed and no longer is counts as deleted. One that was never listed,
      // such as a chat asked for before the list arrived, keeps its panel.
      if (!before.has(goneId) || now.has(goneId)) continue;
      noteUnaskedPage();
      this.history.amend(() => {
        // Counted anew for each panel: if the chats of both of two panels are deleted, the first
        // panel closes and the second, now the last, stays and shows something else.
        if (store.get(panelCountAtom) > 1) return store.set(closePanelAtom, panelId);
        // Both maps are needed: the deleted chat is only in the old one, while the new one tells
        // which chats remain. The filter of the panel's own list limits the choice.
        const sessionId = isCompact() ? undefined : findNeighbour(goneId, this.#listedIn(state.filter), before, now);
        const details = sessionId ? ({ type: 'session', sessionId } as const) : null;
        // Passing true keeps this choice as it is: without a neighbour the list stays bare,
        // instead of opening the chat that was last in focus.
        store.set(updateFocusedPanelRouteAtom, this.#resolve({ ...state, details }, true));
      });
    }
  }
}
