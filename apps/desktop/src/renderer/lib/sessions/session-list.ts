import { DEFAULT_THINKING_LEVEL } from '@velto/shared/config/models/thinking';
import { FIRST_SESSIONS } from '@velto/shared/protocol/first-sessions';
import type { createStore } from 'jotai';
import type { ViewRoute } from '../../../shared/routes.ts';
import type { Session } from '../../../shared/types.ts';
import { parseSessionIdFromRoute } from '../../atoms/panel-stack.ts';
import { backgroundTasksAtomFamily } from '../../atoms/sessions/background-tasks.ts';
import { findUnsentMessages } from '../../atoms/sessions/merge-messages.ts';
import { sessionOptionsAtom } from '../../atoms/sessions/session-requests.ts';
import {
  initializeSessionsAtom,
  isListWholeAtom,
  loadedSessionsAtom,
  refreshSessionsMetadataAtom,
  removeSessionAtom,
  sessionAtomFamily,
  sessionMetaMapAtom,
  updateSessionAtom,
  windowWorkspaceIdAtom,
} from '../../atoms/sessions/sessions.ts';
import { desktopApi } from '../desktop-api.ts';
import { get, KEYS } from '../storage.ts';
import { readAddress } from '../navigation/window-address.ts';
import { settleByMessages } from './background-task-events.ts';
import { fetchSessionList } from './fetch-session-list.ts';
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
export const reconcileModes = (store: Store) =>
  Promise.allSettled([...store.get(loadedSessionsAtom)].map((id) => reconcilePermissionMode(store, id)));

/** Ten thousand sessions take the window a moment, which it first spends on being drawn. */
const DRAWING_MS = 500;

/** The chats that a starting window may open, however old they are. */
function getOpenIds(store: Store): string[] {
  const last = get<string | null>(KEYS.lastSelectedSessionId, null, store.get(windowWorkspaceIdAtom) ?? undefined);
  const named = readAddress(location.search).panels.map(({ route }) => parseSessionIdFromRoute(route as ViewRoute));
  return [last, ...named].filter((id) => id !== null);
}

/** The bridge has asked for the top of the list already, and mostly the open chats are in it. */
async function fetchFirstSessions(openIds: string[]): Promise<Session[]> {
  const top = await desktopApi().getSessions([]);
  const isEnough = top.length !== FIRST_SESSIONS || openIds.every((openId) => top.some(({ id }) => id === openId));
  return isEnough ? top : desktopApi().getSessions(openIds);
}

/** What the window has already is kept up by events, and may be newer than this answer. */
async function loadOlderSessions(store: Store): Promise<void> {
  await new Promise((resolve) => setTimeout(resolve, DRAWING_MS));
  const sessions = await desktopApi().getSessions();
  const known = store.get(sessionMetaMapAtom);
  applySessionList(
    store,
    sessions.filter(({ id }) => !known.has(id)),
    false,
  );
}

/**
 * The server repeats a chat's open permission questions with its messages; without them it would seem to be at work.
 */
function askForOpenRequests(sessions: Session[]): void {
  const working = sessions.filter(({ isProcessing }) => isProcessing);
  void Promise.allSettled(working.map(({ id }) => desktopApi().getSessionMessages(id, 1)));
}

/** No chats are listed either while it is away. */
async function isFolderThere(store: Store): Promise<boolean> {
  const workspaceId = store.get(windowWorkspaceIdAtom);
  const isAway =
    workspaceId &&
    (await desktopApi()
      .isWorkspaceAway(workspaceId)
      .catch(() => true));
  return isAway === false;
}

/** The first list of a workspace. Of a very long one, `onUsable` is called when its top is there. */
export async function loadSessions(store: Store, onUsable: () => void): Promise<void> {
  const sessions = await fetchFirstSessions(getOpenIds(store));
  store.set(initializeSessionsAtom, sessions);
  const options = sessions.map((session) => [session.id, optionsOf(session)] as const);
  store.set(sessionOptionsAtom, new Map(options.filter((entry): entry is [string, SessionOptions] => !!entry[1])));
  askForOpenRequests(sessions);
  const isWhole = sessions.length !== FIRST_SESSIONS;
  store.set(isListWholeAtom, isWhole && (sessions.length > 0 || (await isFolderThere(store))));
  if (isWhole) return;
  onUsable();
  await loadOlderSessions(store);
  store.set(isListWholeAtom, true);
}

/** Brings list records up to date without dropping what is loaded. */
export function applySessionList(store: Store, sessions: Session[], removeMissing: boolean) {
  const loadedSessionIds = store.get(loadedSessionsAtom);
  const metas = store.set(refreshSessionsMetadataAtom, { sessions, loadedSessionIds, removeMissing });
  syncSessionOptions(store, sessions);
  return metas;
}

export async function refreshSessionList(store: Store): Promise<void> {
  const sessions = await fetchSessionList(store, { reason: 'manual-or-authoritative', removeMissing: true });
  applySessionList(store, sessions, true);
  await reconcileModes(store);
}

export type RefreshOutcome = 'refreshed' | 'preserved_stale_messages' | 'failed';

/** Takes a session's whole record from the server, its processing flag included. One that is gone there goes here. */
export async function refreshSession(store: Store, sessionId: string): Promise<RefreshOutcome> {
  const askedAt = Date.now();
  const stored = await desktopApi()
    .getSessionMessages(sessionId)
    .catch(() => undefined);
  if (stored === undefined) return 'failed';
  if (stored === null) {
    store.set(removeSessionAtom, sessionId);
    return 'refreshed';
  }
  const local = store.get(sessionAtomFamily(sessionId))?.messages ?? [];
  if (local.length > 0 && stored.messages.length === 0) return 'preserved_stale_messages';
  const messages = [...stored.messages, ...findUnsentMessages(local, stored.messages)];
  store.set(updateSessionAtom, { sessionId, update: () => ({ ...stored, messages }) });
  store.set(backgroundTasksAtomFamily(sessionId), (tasks) => settleByMessages(tasks, messages, askedAt));
  store.set(loadedSessionsAtom, new Set(store.get(loadedSessionsAtom)).add(sessionId));
  return 'refreshed';
}
