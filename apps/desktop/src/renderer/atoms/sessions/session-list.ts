import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { readGlobalFilters, toViewFilters, type ViewFiltersMap } from '../../lib/sessions/saved-filters.ts';
import { KEYS } from '../../lib/storage.ts';
import { persistedAtom } from '../persisted.ts';

export type ChatGroupingMode = 'date' | 'status' | 'unread' | 'project' | 'folder';

export const chatGroupingModeAtom = persistedAtom<ChatGroupingMode>(KEYS.chatGroupingMode, 'date');

/** By workspace. One that has saved none yet keeps those from the time when filters were global. */
export const viewFiltersAtomFamily = atomFamily((workspaceId: string) => {
  const stored = persistedAtom<unknown>(`${KEYS.viewFilters}:${workspaceId}`, readGlobalFilters());
  return atom(
    (get) => toViewFilters(get(stored)),
    (get, set, change: (before: ViewFiltersMap) => ViewFiltersMap) => set(stored, change(toViewFilters(get(stored)))),
  );
});

/** By scope. Null until the user has opened or closed a group there. */
export const collapsedGroupsAtomFamily = atomFamily((scope: string) =>
  persistedAtom<string[] | null>(`${KEYS.collapsedSessionGroups}:${scope}`, null),
);

/** The text of the list's search; null while the search is closed. */
export const sessionSearchTextAtom = atom<string | null>(null);

export const isSessionSearchOpenAtom = atom((get) => get(sessionSearchTextAtom) !== null);

/** What the open chat has found of that text. It counts what it can show, where the server counts in the file. */
export const activeChatMatchAtom = atom<{ sessionId: string; count: number } | null>(null);

/** While a batch runs, the selection is its own: it ends as the sessions that are left to do. */
export const isBatchRunningAtom = atom(false);
