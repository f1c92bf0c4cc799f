import type { NavigationState, SessionFilter } from '../../../shared/navigation-state.ts';
import type { SessionMeta } from '../../atoms/session-meta.ts';
import { matchesSessionFilter } from './session-filter.ts';

export interface AutoSelectionInput {
  sessions: ReadonlyMap<string, SessionMeta>;
  /** In the order of the list. */
  sessionIds: readonly string[];
  lastSelectedSessionId: string | null;
  skipAutoSelect?: boolean;
}

function chooseSession(filter: SessionFilter, input: AutoSelectionInput): string | undefined {
  const isListed = (id: string | null): id is string => {
    const session = id === null ? undefined : input.sessions.get(id);
    return session !== undefined && matchesSessionFilter(session, filter);
  };
  return isListed(input.lastSelectedSessionId) ? input.lastSelectedSessionId : input.sessionIds.find(isListed);
}

/** Drops a session that is gone and opens another one in its place, so that the content panel is not empty. */
export function resolveAutoSelection(state: NavigationState, input: AutoSelectionInput): NavigationState {
  if (state.navigator !== 'sessions') return state;
  const known = state.details && input.sessions.has(state.details.sessionId) ? state.details : null;
  if (known || state.viewMode === 'board' || input.skipAutoSelect) return { ...state, details: known };
  const sessionId = chooseSession(state.filter, input);
  return { ...state, details: sessionId === undefined ? null : { type: 'session', sessionId } };
}
