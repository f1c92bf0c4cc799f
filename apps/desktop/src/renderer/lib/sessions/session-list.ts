import { DEFAULT_THINKING_LEVEL } from '@velto/shared/config/thinking';
import type { createStore } from 'jotai';
import type { Session } from '../../../shared/types.ts';
import { sessionOptionsAtom } from '../../atoms/session-requests.ts';
import {
  forceSessionMessagesReloadAtom,
  initializeSessionsAtom,
  loadedSessionsAtom,
  refreshSessionsMetadataAtom,
  sessionAtomFamily,
  sessionMetaMapAtom,
  type SessionMeta,
} from '../../atoms/sessions.ts';
import { getSessionsToRefreshAfterStaleReconnect } from '../connection/index.ts';
import { desktopApi } from '../desktop-api.ts';
import { reconcilePermissionMode } from './permission-mode-sync.ts';
import { mergeSessionOptions, type SessionOptions } from './session-options.ts';

type Store = ReturnType<typeof createStore>;

function optionsOf({ permissionMode, thinkingLevel }: Session): SessionOptions | undefined {
  const isDefault =
    (!permissionMode || permissionMode === 'ask') && (!thinkingLevel || thinkingLevel === DEFAULT_THINKING_LEVEL);
  if (isDefault) return undefined;
  return mergeSessionOptions(undefined, {
    ...(permissionMode && { permissionMode }),
    ...(thinkingLevel && { thinkingLevel }),
  });
}

/** Brings the options of sessions in line with their records; the versions of their modes stay. */
export function syncSessionOptions(store: Store, sessions: Session[]): void {
  const all = new Map(store.get(sessionOptionsAtom));
  for (const session of sessions) {
    const known = all.get(session.id);
    const fresh = optionsOf(session);
    if (fresh || known) all.set(session.id, mergeSessionOptions(known, fresh ?? mergeSessionOptions(undefined, {})));
  }
  store.set(sessionOptionsAtom, all);
}

/** Only for chats that were opened: any other asks when it is. */
const reconcileModes = (store: Store) =>
  Promise.allSettled([...store.get(loadedSessionsAtom)].map((id) => reconcilePermissionMode(store, id)));

/** The first list of a workspace. */
export async function loadSessions(store: Store): Promise<void> {
  const sessions = await desktopApi().getSessions();
  store.set(initializeSessionsAtom, sessions);
  const options = sessions.map((session) => [session.id, optionsOf(session)] as const);
  store.set(sessionOptionsAtom, new Map(options.filter((entry): entry is [string, SessionOptions] => !!entry[1])));
}

/** Brings list records up to date without dropping what is loaded. */
export async function refreshSessionList(
  store: Store,
  removeMissing = true,
): Promise<ReadonlyMap<string, SessionMeta>> {
  const sessions = await desktopApi().getSessions();
  const metas = store.set(refreshSessionsMetadataAtom, {
    sessions,
    loadedSessionIds: store.get(loadedSessionsAtom),
    removeMissing,
  });
  syncSessionOptions(store, sessions);
  await reconcileModes(store);
  return metas;
}

export type RefreshOutcome = 'refreshed' | 'preserved_stale_messages' | 'failed';

/** Takes a session's whole record from the server, its processing flag included. */
export async function refreshSession(store: Store, sessionId: string): Promise<RefreshOutcome> {
  try {
    const stored = await desktopApi().getSessionMessages(sessionId);
    if (!stored) return 'failed';
    const local = store.get(sessionAtomFamily(sessionId));
    if (local?.messages.length && !stored.messages.length) return 'preserved_stale_messages';
    store.set(refreshSessionsMetadataAtom, {
      sessions: [stored],
      loadedSessionIds: new Set<string>(),
      removeMissing: false,
    });
    store.set(loadedSessionsAtom, new Set(store.get(loadedSessionsAtom)).add(sessionId));
    return 'refreshed';
  } catch {
    return 'failed';
  }
}

const RETRY_DELAYS_MS = [2000, 4000];
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function refreshWithRetries(store: Store, sessionId: string): Promise<void> {
  for (const delay of [0, ...RETRY_DELAYS_MS]) {
    if (delay > 0) await wait(delay);
    if ((await refreshSession(store, sessionId)) === 'refreshed') return;
  }
}

/** Events were lost: reloads the list, the open session and those at work. */
export async function recoverAfterStaleReconnect(store: Store, selectedSessionId: string | null): Promise<void> {
  const metas = await refreshSessionList(store, false).catch(() => store.get(sessionMetaMapAtom));
  for (const id of getSessionsToRefreshAfterStaleReconnect(metas, selectedSessionId))
    await refreshWithRetries(store, id);
  const selected = selectedSessionId && store.get(sessionAtomFamily(selectedSessionId));
  if (selected && selected.messages.length === 0) await store.set(forceSessionMessagesReloadAtom, selected.id);
}
