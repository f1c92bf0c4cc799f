/*
 * Searches the session folder of one workspace for a text, then drops hits whose record is not
 * ours or whose session the engine marks hidden.
 */
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import type { SessionSearchResult } from '@velto/shared/protocol/sessions';
import { getWorkspaceSessionsPath } from '@velto/shared/workspaces/paths';
import { isRecordOurs } from '@velto/shared/workspaces/records';
import { searchSessions, type SessionSearchOptions } from '../../services/session-search.ts';
import type { HandlerDeps } from '../deps.ts';

const LIMITS = { timeout: 5_000, maxMatchesPerSession: 3, maxSessions: 50 };

/** Sessions that run for a task or a flow stay out of the user's sight here as in the list. */
export async function findInSessions(
  { sessionManager, platform: { logger } }: Pick<HandlerDeps, 'sessionManager' | 'platform'>,
  workspaceId: string,
  query: string,
  asker: Pick<SessionSearchOptions, 'searchId' | 'clientId'>,
): Promise<SessionSearchResult[]> {
  const workspace = getWorkspaceByNameOrId(workspaceId);
  if (!workspace) {
    // An unknown workspace gets the same empty list as a search without hits; only the log tells
    // them apart.
    logger.warn('SEARCH_SESSIONS: Workspace not found:', workspaceId);
    return [];
  }
  const results = await searchSessions(query, getWorkspaceSessionsPath(workspace.rootPath), { ...LIMITS, ...asker });
  // A session that the engine doesn't hold counts as not hidden, so its record alone decides.
  const isListed = ({ sessionId }: SessionSearchResult) =>
    isRecordOurs(workspace.rootPath, 'session', sessionId) && !sessionManager.engine.sessions.get(sessionId)?.hidden;
  // Dropped hits are not replaced, so the list may be shorter than what the search found.
  return results.filter(isListed);
}
