/*
 * Describes each navigator in one table: its name, the kinds of page it can open, the page it
 * opens by default and how its first item is found. The types at the end are derived from that
 * table, so a page added there is part of them without another edit.
 */
import type { SessionFilter } from '../../../shared/navigation-state.ts';
import { VALID_SETTINGS_SUBPAGES } from '../../../shared/settings-pages.ts';

export interface NavigationData {
  sessions: { id: string; isFlagged?: boolean; stateId?: string }[];
  sources: { slug: string }[];
  sessionFilter?: SessionFilter;
}

export interface NavigatorConfig {
  displayName: string;
  detailsPages: readonly string[];
  /** Null: an empty list shows its empty state. */
  defaultDetails: string | null;
  /**
   * Gives the id or slug of an item, or null if the data has none to open.
   */
  getFirstItem: (data: NavigationData) => string | null;
}

/**
 * Takes the first match in the order given, without sorting.
 */
function firstSession({ sessions, sessionFilter: filter }: NavigationData): string | null {
  const first = sessions.find(({ isFlagged, stateId }) => {
    if (filter?.kind === 'flagged') return isFlagged;
    // Without a filter, or with one of another kind, the first session matches whatever its state.
    return filter?.kind !== 'state' || stateId === filter.stateId;
  });
  return first?.id ?? null;
}

/** Which pages belong to which navigator. */
export const NavigationRegistry = {
  sessions: { displayName: 'Sessions', detailsPages: ['session'], defaultDetails: null, getFirstItem: firstSession },
  sources: {
    displayName: 'Sources',
    detailsPages: ['source'],
    defaultDetails: null,
    getFirstItem: ({ sources }) => sources[0]?.slug ?? null,
  },
  settings: {
    displayName: 'Settings',
    detailsPages: VALID_SETTINGS_SUBPAGES,
    defaultDetails: 'app',
    getFirstItem: () => 'app',
  },
} as const satisfies Record<string, NavigatorConfig>;

type RegisteredNavigator = keyof typeof NavigationRegistry;
/**
 * `as const` keeps the names in the table literal, so `DetailsType<'sessions'>` is 'session'
 * rather than any string.
 */
export type DetailsType<Navigator extends RegisteredNavigator> =
  (typeof NavigationRegistry)[Navigator]['detailsPages'][number];
export type AnyDetailsType = DetailsType<RegisteredNavigator>;

/** Where a page stands. */
export interface DetailsPageMeta {
  navigator: RegisteredNavigator;
  slug: string;
}
