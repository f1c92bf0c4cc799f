import type { createStore } from 'jotai';
import { backgroundTasksAtomFamily } from '../../atoms/sessions/background-tasks.ts';
import { visibleSessionIdsAtom } from '../../atoms/panel-stack.ts';
import { findUnsentMessages } from '../../atoms/sessions/merge-messages.ts';
import {
  clearRequestsAtom,
  pendingCredentialsAtom,
  pendingPermissionsAtom,
} from '../../atoms/sessions/session-requests.ts';
import {
  ensureSessionMessagesLoadedAtom,
  loadedSessionsAtom,
  sessionAtomFamily,
  sessionMetaMapAtom,
  windowWorkspaceIdAtom,
} from '../../atoms/sessions/sessions.ts';
import { getSessionsToRefreshAfterStaleReconnect } from '../connection/index.ts';
import { rendererLog } from '../diagnostics/logger.ts';
import { readActiveFlowRuns } from './active-flow-runs.ts';
import { fetchSessionList } from './fetch-session-list.ts';
import { applySessionList, reconcileModes, refreshSession } from './session-list.ts';

type Store = ReturnType<typeof createStore>;

const STALE_REFRESH = { reason: 'stale-reconnect', removeMissing: false } as const;
const RETRY_DELAYS_MS = [2000, 4000];
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function refreshWithRetries(store: Store, sessionId: string): Promise<boolean> {
  let outcome = await refreshSession(store, sessionId);
  for (const delay of RETRY_DELAYS_MS) {
    if (outcome === 'refreshed') break;
    await wait(delay);
    outcome = await refreshSession(store, sessionId);
  }
  return outcome !== 'failed';
}

/** The server repeats the permission questions that are still open when their session is loaded. */
function dropOldRequests(store: Store): void {
  store.set(pendingPermissionsAtom, new Map());
  for (const id of store.get(pendingCredentialsAtom).keys()) {
    if (!store.get(sessionMetaMapAtom).get(id)?.isProcessing) store.set(clearRequestsAtom, id);
  }
}

/**
 * Events were lost: loads the list again, the chats on screen and those at work. Any other chat forgets its messages
 * and reads them when it is opened. Answers whether all of it came through.
 */
async function recoverAfterStaleReconnect(store: Store): Promise<boolean> {
  const sessions = await fetchSessionList(store, STALE_REFRESH).catch(() => undefined);
  if (!sessions) return false;
  const loaded = [...store.get(loadedSessionsAtom)];
  const hasUnsent = (id: string) => findUnsentMessages(store.get(sessionAtomFamily(id))?.messages ?? []).length > 0;
  const kept = new Set([...store.get(visibleSessionIdsAtom), ...loaded.filter(hasUnsent)]);
  store.set(loadedSessionsAtom, new Set(loaded.filter((id) => kept.has(id))));
  const metas = applySessionList(store, sessions, false);
  dropOldRequests(store);
  const flowRuns = readActiveFlowRuns(store, store.get(windowWorkspaceIdAtom) ?? '');
  // The list may be partial, so a chat that it lacks goes only when the server, asked for it by name, has none.
  const listed = new Set(sessions.map(({ id }) => id));
  const missing = [...metas.keys()].filter((id) => !listed.has(id));
  const runsTasks = (id: string) => store.get(backgroundTasksAtomFamily(id)).some(({ status }) => status === 'running');
  const withTasks = [...backgroundTasksAtomFamily.getParams()].filter(runsTasks);
  const ids = new Set([...kept, ...withTasks, ...getSessionsToRefreshAfterStaleReconnect(metas, null), ...missing]);
  const outcomes = await Promise.all([...ids].map((id) => refreshWithRetries(store, id)));
  await Promise.all([flowRuns, reconcileModes(store)]);
  return outcomes.every(Boolean);
}

/** Remembers that the window is behind until a recovery came through: the next cut may hit the recovery itself. */
export function createSessionRecovery(store: Store) {
  let isBehind = false;
  const noteLoss = () => void (isBehind = true);
  return {
    noteLoss,
    async onConnected(isStale: boolean): Promise<void> {
      if (isStale || isBehind) {
        isBehind = false;
        if (!(await recoverAfterStaleReconnect(store))) noteLoss();
      } else rendererLog.info('Connected without a loss of events, no refresh needed');
      // A cut may have taken the first load of a chat with it.
      const visible = [...store.get(visibleSessionIdsAtom)];
      await Promise.allSettled(visible.map((id) => store.set(ensureSessionMessagesLoadedAtom, id)));
    },
  };
}
