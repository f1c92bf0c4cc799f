/*
 * Holds the panels that stand side by side in the window and which of them has the focus. Two
 * atoms carry this state, the stack and the focused id; index, route and session ids are derived
 * from them. The write atoms open, close, resize and navigate panels, or bring the whole stack in
 * line with a list of routes. An entry's id outlives a change of its route, which is how a panel
 * stays the same panel while it navigates.
 */
import { atom } from 'jotai';
import { parseRouteToNavigationState } from '../../shared/route-navigation.ts';
import type { ViewRoute } from '../../shared/routes.ts';

export type PanelType = 'session' | 'source' | 'settings' | 'skills' | 'other';
export type PanelLaneId = 'main';
export type OpenIntent = 'implicit' | 'explicit';

export interface PanelLanePolicy {
  id: PanelLaneId;
  order: number;
  allowedTypes: PanelType[];
  locked: boolean;
  singleton: boolean;
}

export interface PanelStackEntry {
  id: string;
  route: ViewRoute;
  /** Weight of the panel's width; the weights of a stack add up to 1. */
  proportion: number;
  panelType: PanelType;
  laneId: PanelLaneId;
}

export const PANEL_LANE_POLICIES: PanelLanePolicy[] = [
  {
    id: 'main',
    order: 0,
    allowedTypes: ['session', 'source', 'settings', 'skills', 'other'],
    locked: false,
    singleton: false,
  },
];

export const getDefaultLaneForType = (_type: PanelType): PanelLaneId => 'main';

/**
 * A route that cannot be parsed, or that leads to a navigator without a case here, counts as
 * "other".
 */
export function getPanelTypeFromRoute(route: ViewRoute): PanelType {
  switch (parseRouteToNavigationState(route)?.navigator) {
    case 'sessions':
      return 'session';
    case 'sources':
      return 'source';
    case 'settings':
      return 'settings';
    case 'skills':
      return 'skills';
    default:
      return 'other';
  }
}

export function parseSessionIdFromRoute(route: ViewRoute): string | null {
  // The query is cut off first, so that a path inside it is not taken for the session:
  // "allSessions/session/s1?x=/session/s2" gives "s1". A missing or empty segment after "session"
  // gives null.
  const segments = (route.split('?', 1)[0] ?? '').split('/');
  const index = segments.indexOf('session');
  return (index >= 0 && segments[index + 1]) || null;
}

/**
 * Tells apart panels that are made within the same millisecond, where the time alone would repeat.
 */
let panelCounter = 0;
function createPanelId(): string {
  panelCounter += 1;
  return `panel-${panelCounter}-${Date.now()}`;
}

/**
 * Type and lane are worked out from the route here, so a change of route goes through this
 * function and not through a spread of the old entry. A missing id, also one passed as undefined,
 * makes a new panel.
 */
function buildEntry(route: ViewRoute, proportion: number, id = createPanelId()): PanelStackEntry {
  const panelType = getPanelTypeFromRoute(route);
  return { id, route, proportion, panelType, laneId: getDefaultLaneForType(panelType) };
}

/**
 * Scales the weights to a sum of 1. After 0.5 is closed in 0.5, 0.3, 0.2 the others become 0.6 and
 * 0.4. If all are 0, as for a first panel or when the only wide one was closed, they share the
 * width equally.
 */
function normalise(stack: PanelStackEntry[]): PanelStackEntry[] {
  const sum = stack.reduce((total, { proportion }) => total + proportion, 0);
  return stack.map((entry) => ({ ...entry, proportion: sum > 0 ? entry.proportion / sum : 1 / stack.length }));
}

export const panelStackAtom = atom<PanelStackEntry[]>([]);
export const focusedPanelIdAtom = atom<string | null>(null);

export const panelCountAtom = atom((get) => get(panelStackAtom).length);
/**
 * An id that is null or no longer in the stack counts as the first panel. In an empty stack the
 * index is 0 too, and the route below is then null.
 */
export const focusedPanelIndexAtom = atom((get) =>
  Math.max(
    0,
    get(panelStackAtom).findIndex(({ id }) => id === get(focusedPanelIdAtom)),
  ),
);
export const focusedPanelRouteAtom = atom((get) => get(panelStackAtom)[get(focusedPanelIndexAtom)]?.route ?? null);
export const focusedSessionIdAtom = atom((get) => {
  const route = get(focusedPanelRouteAtom);
  return route && parseSessionIdFromRoute(route);
});
/** The sessions on screen; any other one works in the background. */
export const visibleSessionIdsAtom = atom(
  (get) =>
    new Set(
      get(panelStackAtom)
        .map(({ route }) => parseSessionIdFromRoute(route))
        .filter((id) => id !== null),
    ),
);

interface PushPanel {
  route: ViewRoute;
  afterIndex?: number;
  targetLaneId?: PanelLaneId;
  intent?: OpenIntent;
}

/** Beside others a new panel enters with no share of its own and is as narrow as the layout allows. */
export const pushPanelAtom = atom(null, (get, set, { route, afterIndex = -1 }: PushPanel) => {
  const stack = get(panelStackAtom);
  // Without a valid index the panel goes to the end.
  const position = afterIndex >= 0 && afterIndex < stack.length ? afterIndex + 1 : stack.length;
  const entry = buildEntry(route, 0);
  set(panelStackAtom, normalise(stack.toSpliced(position, 0, entry)));
  set(focusedPanelIdAtom, entry.id);
});

export const closePanelAtom = atom(null, (get, set, panelId: string) => {
  const stack = get(panelStackAtom);
  const index = stack.findIndex(({ id }) => id === panelId);
  if (index < 0) return;
  const rest = normalise(stack.toSpliced(index, 1));
  set(panelStackAtom, rest);
  // After the removal the same index holds the right neighbour; if there is none, the last panel
  // takes the focus, and an empty stack leaves null. Closing a panel without the focus does not
  // move it.
  if (get(focusedPanelIdAtom) === panelId) set(focusedPanelIdAtom, (rest[index] ?? rest.at(-1))?.id ?? null);
});

export interface PanelTarget {
  route: ViewRoute;
  proportion: number;
}

/** Gives each target a panel, one that shows its route already if there is one, so that its content keeps its state. */
function matchPanels(current: PanelStackEntry[], targets: PanelTarget[]): PanelStackEntry[] {
  // Panels already given to a target, so that two targets with one route do not end up with the
  // same id.
  const taken = new Set<string>();
  return targets.map(({ route, proportion }, index) => {
    const isFree = (entry?: PanelStackEntry) => entry !== undefined && !taken.has(entry.id);
    const inPlace = current[index];
    // The order of choice: the panel in this place if it shows the route, then a free one
    // elsewhere that does, then the one in this place, which changes its route. If none is free, a
    // new panel is made.
    const reused =
      isFree(inPlace) && inPlace?.route === route
        ? inPlace
        : (current.find((entry) => isFree(entry) && entry.route === route) ?? (isFree(inPlace) ? inPlace : undefined));
    const entry = buildEntry(route, proportion, reused?.id);
    taken.add(entry.id);
    return entry;
  });
}

/**
 * Weights may differ by up to 0.001, so that rounding does not pass for a change.
 */
const isSameStack = (a: PanelStackEntry[], b: PanelStackEntry[]): boolean =>
  a.length === b.length &&
  a.every((entry, index) => {
    const other = b[index];
    return (
      other?.id === entry.id && other.route === entry.route && Math.abs(other.proportion - entry.proportion) <= 0.001
    );
  });

/**
 * Returns whether the stack changed; a move of the focus alone gives false. An empty list is
 * ignored and leaves the panels as they are.
 */
export const reconcilePanelStackAtom = atom(
  null,
  (get, set, { entries, focusedIndex = 0 }: { entries: PanelTarget[]; focusedIndex?: number }): boolean => {
    if (entries.length === 0) return false;
    const current = get(panelStackAtom);
    const next = normalise(matchPanels(current, entries));
    // An index past the end means the last panel.
    const focused = next[Math.min(focusedIndex, next.length - 1)] ?? next[0];
    const isChanged = !isSameStack(current, next);
    // An unchanged stack is not written, so its array stays the same and its readers are not
    // woken.
    if (isChanged) set(panelStackAtom, next);
    if (get(focusedPanelIdAtom) !== focused?.id) set(focusedPanelIdAtom, focused?.id ?? null);
    return isChanged;
  },
);

interface ResizePanels {
  leftIndex: number;
  rightIndex: number;
  leftProportion: number;
  rightProportion: number;
}

/**
 * Sets the weights of two panels and leaves the others. They are stored as given, so the caller
 * keeps the sum of the pair: 0.5 and 0.5 may become 0.3 and 0.7.
 */
export const resizePanelsAtom = atom(null, (get, set, resize: ResizePanels) => {
  const stack = get(panelStackAtom);
  const { leftIndex, rightIndex, leftProportion, rightProportion } = resize;
  if (leftIndex < 0 || rightIndex >= stack.length) return;
  set(
    panelStackAtom,
    stack.map((entry, index) => {
      if (index === leftIndex) return { ...entry, proportion: leftProportion };
      return index === rightIndex ? { ...entry, proportion: rightProportion } : entry;
    }),
  );
});

export const updateFocusedPanelRouteAtom = atom(null, (get, set, route: ViewRoute) => {
  const stack = get(panelStackAtom);
  // If the focused id is not in the stack, the first panel takes the route, and the focus is then
  // set to it. An empty stack gets one panel with the full width.
  const target = stack.find(({ id }) => id === get(focusedPanelIdAtom)) ?? stack[0];
  const entry = buildEntry(route, target?.proportion ?? 1, target?.id);
  set(panelStackAtom, target ? stack.map((known) => (known === target ? entry : known)) : [entry]);
  set(focusedPanelIdAtom, entry.id);
});

const moveFocus = (step: 1 | -1) =>
  atom(null, (get, set) => {
    const stack = get(panelStackAtom);
    if (stack.length < 2) return;
    // The length is added because a remainder can be negative: from index 0 of 3, a step back
    // gives (0 - 1 + 3) % 3 = 2, the last panel.
    const next = stack[(get(focusedPanelIndexAtom) + step + stack.length) % stack.length];
    set(focusedPanelIdAtom, next?.id ?? null);
  });

export const focusNextPanelAtom = moveFocus(1);
export const focusPrevPanelAtom = moveFocus(-1);
