import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import type { ListFilters } from '../lib/sessions/session-filter.ts';
import { KEYS } from '../lib/storage.ts';
import { persistedAtom } from './persisted.ts';

export type ChatGroupingMode = 'date' | 'status' | 'unread' | 'project' | 'folder';

export const chatGroupingModeAtom = persistedAtom<ChatGroupingMode>(KEYS.chatGroupingMode, 'date');

/** By workspace; in it by the key of the view. */
export const viewFiltersAtomFamily = atomFamily((workspaceId: string) =>
  persistedAtom<Record<string, ListFilters>>(`${KEYS.viewFilters}:${workspaceId}`, {}),
);

/** By scope. Null until the user has opened or closed a group there. */
export const collapsedGroupsAtomFamily = atomFamily((scope: string) =>
  persistedAtom<string[] | null>(`${KEYS.collapsedSessionGroups}:${scope}`, null),
);

/** The text of the list's search; null while the search is closed. */
export const sessionSearchTextAtom = atom<string | null>(null);

/** While a batch runs, the selection is its own: it ends as the sessions that are left to do. */
export const isBatchRunningAtom = atom(false);
