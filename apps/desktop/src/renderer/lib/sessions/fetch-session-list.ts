/*
 * Fetches the chats from the server and logs how they differ from those the window held. The
 * window's list is read first, then the state of the connection, and both feed the log entry of a
 * success or a failure. The store is only read here; the new list goes back to the caller.
 */
import type { createStore } from 'jotai';
import type { Session } from '../../../shared/types.ts';
import { focusedSessionIdAtom } from '../../atoms/panel-stack.ts';
import { sessionMetaMapAtom } from '../../atoms/sessions/sessions.ts';
import { desktopApi } from '../desktop-api.ts';
import { compareSessionLists, summarizeSessions } from '../diagnostics/list-refresh.ts';
import { rendererLog } from '../diagnostics/logger.ts';

interface Refresh {
  reason: 'manual-or-authoritative' | 'stale-reconnect';
  removeMissing: boolean;
}

/** Without the server's address, which may hold a login. */
async function describeLink() {
  const api = desktopApi();
  try {
    const { mode, status, attempt, lastError } = await api.getTransportConnectionState();
    return { workspaceIds: api.getWindowWorkspaceIds(), transport: { mode, status, attempt, lastError } };
  } catch {
    // The link is only described for the log, so a failure here must not stop the refresh.
    return { transport: null };
  }
}

/** Asks for the list again, and notes in the log how it differs from the window's. */
export async function fetchSessionList(store: ReturnType<typeof createStore>, refresh: Refresh): Promise<Session[]> {
  // Copied before the first `await`, so that later changes to the map don't blur the comparison.
  const before = [...store.get(sessionMetaMapAtom).values()];
  const context = { ...refresh, selectedSessionId: store.get(focusedSessionIdAtom), ...(await describeLink()) };
  try {
    const sessions = await desktopApi().getSessions();
    const record = { ...context, ...compareSessionLists(before, sessions) };
    rendererLog.info('Session list refreshed', record);
    if (!refresh.removeMissing && record.missing.count > 0) {
      rendererLog.warn('The refresh kept sessions that the server omitted', record);
    }
    return sessions;
  } catch (error) {
    rendererLog.error('Session list refresh failed', { ...context, before: summarizeSessions(before) }, error);
    // Passed on, so that a caller can tell a failure from an empty list.
    throw error;
  }
}
