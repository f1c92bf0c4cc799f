import type { NavigationState, SessionFilter } from '../../../shared/navigation-state.ts';
import { newestFirst, type SessionMeta } from '../../atoms/sessions/session-meta.ts';

type Sessions = ReadonlyMap<string, SessionMeta>;

/** Gives the test of which chats the list shows in a view. */
export type ListedIn = (filter: SessionFilter) => (session: SessionMeta) => boolean;

interface AutoSelectionInput {
  sessions: Sessions;
  listedIn: ListedIn;
  lastSelectedSessionId: string | null;
  sources: readonly { config: { slug: string; type: string } }[];
  skills: readonly { slug: string }[];
}

const listedIds = (sessions: Sessions, isListed: ReturnType<ListedIn>): string[] =>
  [...sessions.values()]
    .filter(isListed)
    .toSorted(newestFirst)
    .map(({ id }) => id);

/**
 * Opens an item beside a bare list. An item that is named stays, also one that no list has: the user would write into
 * another chat than the one they asked for.
 */
export function resolveAutoSelection(state: NavigationState, input: AutoSelectionInput): NavigationState {
  if (state.navigator === 'settings' || state.details) return state;
  if (state.navigator === 'sessions' && state.viewMode !== 'board') {
    const ids = listedIds(input.sessions, input.listedIn(state.filter));
    const sessionId = ids.find((id) => id === input.lastSelectedSessionId) ?? ids[0];
    if (sessionId) return { ...state, details: { type: 'session', sessionId } };
  }
  if (state.navigator === 'sources') {
    const first = input.sources.find(({ config }) => !state.filter || config.type === state.filter.sourceType);
    if (first) return { ...state, details: { type: 'source', sourceSlug: first.config.slug } };
  }
  if (state.navigator === 'skills' && input.skills[0]) {
    return { ...state, details: { type: 'skill', skillSlug: input.skills[0].slug } };
  }
  return state;
}

/** The row that moves into the place of a deleted one; the row above when it was the last. */
export function findNeighbour(goneId: string, isListed: ReturnType<ListedIn>, before: Sessions, now: Sessions) {
  const ids = listedIds(before, isListed);
  const index = ids.indexOf(goneId);
  const remains = (id: string) => now.has(id);
  return ids.slice(index + 1).find(remains) ?? ids.findLast(remains);
}
