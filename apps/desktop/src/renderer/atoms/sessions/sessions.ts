import { atom, type Getter, type Setter } from 'jotai';
import { atomFamily } from 'jotai-family';
import { atomWithDefault } from 'jotai/utils';
import type { Session } from '../../../shared/types.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { forgetSession } from '../../lib/storage.ts';
import { backgroundTasksAtomFamily, dismissBackgroundFinishedAtom } from './background-tasks.ts';
import { findUnsentMessages, mergeLiveMessages } from './merge-messages.ts';
import { extractSessionMeta, findLastFinalMessageId, newestFirst, type SessionMeta } from './session-meta.ts';

export * from './session-meta.ts';

/** What a session's atom holds until it is written: making a thousand of them would hold up the first drawing. */
const firstListAtom = atom<ReadonlyMap<string, Session>>(new Map());
/** One atom for each session, so that streamed text redraws only the chat that shows it. */
export const sessionAtomFamily = atomFamily((sessionId: string) =>
  atomWithDefault<Session | null>((get) => get(firstListAtom).get(sessionId) ?? null),
);
/** Lists read this map and never a session's messages. */
export const sessionMetaMapAtom = atom<ReadonlyMap<string, SessionMeta>>(new Map());
/** A session that isn't listed is gone then. The rest of a long list comes late, as does that of a drive that is away. */
export const isListWholeAtom = atom(false);
/** One record of the list, for a screen that the other sessions don't concern. */
export const sessionMetaAtomFamily = atomFamily((id: string) => atom((get) => get(sessionMetaMapAtom).get(id)));
export const sessionIdsAtom = atom<readonly string[]>([]);
/** Sessions whose messages were fetched in full. */
export const loadedSessionsAtom = atom<ReadonlySet<string>>(new Set<string>());
export const windowWorkspaceIdAtom = atom<string | null>(null);
/** A non-empty list opens the dialog that sends sessions to another workspace. */
export const sendToWorkspaceAtom = atom<string[]>([]);

export const sessionLoadingPromises = new Map<string, Promise<Session | null>>();

const sortedIds = (metas: Iterable<SessionMeta>): string[] => [...metas].toSorted(newestFirst).map(({ id }) => id);

function setLoaded(get: Getter, set: Setter, sessionId: string, isLoaded: boolean): void {
  const loaded = new Set(get(loadedSessionsAtom));
  if (isLoaded) loaded.add(sessionId);
  else loaded.delete(sessionId);
  set(loadedSessionsAtom, loaded);
}

function isSameMeta(a: SessionMeta | undefined, b: SessionMeta): boolean {
  const fields = Object.keys({ ...a, ...b }) as (keyof SessionMeta)[];
  return fields.every((field) => a?.[field] === b[field]);
}

/**
 * Only when a field differs: a new map has every list filter and sort again, and text arrives twenty times a second.
 */
function setMeta(get: Getter, set: Setter, meta: SessionMeta): void {
  if (isSameMeta(get(sessionMetaMapAtom).get(meta.id), meta)) return;
  set(sessionMetaMapAtom, new Map(get(sessionMetaMapAtom)).set(meta.id, meta));
}

function listSession(get: Getter, set: Setter, session: Session): void {
  set(sessionAtomFamily(session.id), session);
  setMeta(get, set, extractSessionMeta(session));
  if (!get(sessionIdsAtom).includes(session.id)) set(sessionIdsAtom, sortedIds(get(sessionMetaMapAtom).values()));
}

export const initializeSessionsAtom = atom(null, (get, set, sessions: Session[]) => {
  const listed = new Map(sessions.map((session) => [session.id, session]));
  for (const id of get(sessionIdsAtom)) {
    if (listed.has(id)) continue;
    // A screen may still be subscribed to the old atom; it must not go on showing another workspace's chat.
    set(sessionAtomFamily(id), null);
    sessionAtomFamily.remove(id);
    backgroundTasksAtomFamily.remove(id);
  }
  set(loadedSessionsAtom, new Set<string>());
  set(firstListAtom, listed);
  for (const id of sessionAtomFamily.getParams()) {
    const session = listed.get(id);
    if (session) set(sessionAtomFamily(id), session);
  }
  const metas = new Map(sessions.map((session) => [session.id, extractSessionMeta(session)]));
  set(sessionMetaMapAtom, metas);
  set(sessionIdsAtom, sortedIds(metas.values()));
});

export const addSessionAtom = atom(null, (get, set, session: Session) => listSession(get, set, session));

export const removeSessionAtom = atom(null, (get, set, sessionId: string) => {
  forgetSession(sessionId);
  const metas = new Map(get(sessionMetaMapAtom));
  metas.delete(sessionId);
  set(sessionMetaMapAtom, metas);
  set(
    sessionIdsAtom,
    get(sessionIdsAtom).filter((id) => id !== sessionId),
  );
  setLoaded(get, set, sessionId, false);
  set(sessionAtomFamily(sessionId), null);
  set(backgroundTasksAtomFamily(sessionId), []);
  set(dismissBackgroundFinishedAtom, sessionId);
});

export const replaceLoadedSessionAtom = atom(null, (get, set, session: Session) => {
  listSession(get, set, session);
  setLoaded(get, set, session.id, true);
});

interface SessionUpdate {
  sessionId: string;
  update: (session: Session | null) => Session | null;
}

/**
 * Changes one session, and its list record only if there is one: a session that the server never announced (a step
 * of a flow, say) must not appear in the list because an event of it streamed by.
 */
export const updateSessionAtom = atom(null, (get, set, { sessionId, update }: SessionUpdate) => {
  const next = update(get(sessionAtomFamily(sessionId)));
  set(sessionAtomFamily(sessionId), next);
  if (next && get(sessionMetaMapAtom).has(sessionId)) setMeta(get, set, extractSessionMeta(next));
});

/** Lists show the change before the server's events arrive. */
export const updateSessionMetaAtom = atom(
  null,
  (get, set, { sessionId, changes }: { sessionId: string; changes: Partial<SessionMeta> }) => {
    const meta = get(sessionMetaMapAtom).get(sessionId);
    if (meta) setMeta(get, set, { ...meta, ...changes });
  },
);

interface MetadataRefresh {
  sessions: Session[];
  loadedSessionIds: ReadonlySet<string>;
  /** False when the answer may be partial, as right after the computer woke up. */
  removeMissing?: boolean;
}

/** A list snapshot may be older than a share or its revocation, which reach the window as events. */
const withLocalShare = (listed: Session, local: Session): Session => ({
  ...listed,
  messages: local.messages,
  sharedUrl: local.sharedUrl ?? listed.sharedUrl,
  sharedId: local.sharedId ?? listed.sharedId,
  shareMode: local.shareMode ?? listed.shareMode,
  sharedMessageIds: local.sharedMessageIds ?? listed.sharedMessageIds,
});

export const refreshSessionsMetadataAtom = atom(
  null,
  (
    get,
    set,
    { sessions, loadedSessionIds, removeMissing = true }: MetadataRefresh,
  ): ReadonlyMap<string, SessionMeta> => {
    if (removeMissing) {
      const returned = new Set(sessions.map(({ id }) => id));
      for (const id of get(sessionIdsAtom)) if (!returned.has(id)) set(removeSessionAtom, id);
    }
    const unloaded: string[] = [];
    for (const session of sessions) {
      const local = get(sessionAtomFamily(session.id));
      const isLoaded = loadedSessionIds.has(session.id);
      const unsent = isLoaded ? [] : findUnsentMessages(local?.messages ?? []);
      const listed = unsent.length > 0 ? { ...session, messages: unsent } : session;
      set(sessionAtomFamily(session.id), local && isLoaded ? withLocalShare(session, local) : listed);
      if (!local && isLoaded) unloaded.push(session.id);
    }
    if (unloaded.length > 0) {
      set(loadedSessionsAtom, new Set([...get(loadedSessionsAtom)].filter((id) => !unloaded.includes(id))));
    }
    const metas = new Map(removeMissing ? [] : get(sessionMetaMapAtom));
    for (const session of sessions) metas.set(session.id, extractSessionMeta(session));
    set(sessionMetaMapAtom, metas);
    set(sessionIdsAtom, sortedIds(metas.values()));
    return metas;
  },
);

/** The answer gives the messages; all else stays as the window has it, which may be newer than the file. */
function mergeLoaded(current: Session | null, loaded: Session): { session: Session; isStale: boolean } {
  if (!current) return { session: loaded, isStale: false };
  const hasLocal = current.messages.length > 0;
  const isStale = hasLocal && !(loaded.messages?.length > 0);
  let messages = loaded.messages ?? [];
  if (isStale) messages = current.messages;
  else if (hasLocal && current.isProcessing) messages = mergeLiveMessages(current.messages, messages);
  else messages = [...messages, ...findUnsentMessages(current.messages, messages)];
  const session = {
    ...current,
    messages,
    currentStatus: current.currentStatus ?? loaded.currentStatus,
    tokenUsage: loaded.tokenUsage ?? current.tokenUsage,
    sessionFolderPath: loaded.sessionFolderPath ?? current.sessionFolderPath,
  };
  return { session, isStale };
}

const LONG_CHAT = 200;
const END_OF_CHAT = 40;
const DRAWING_MS = 200;

/** A long chat shows its end while the rest is on its way. */
async function fetchEndFirst(get: Getter, set: Setter, sessionId: string): Promise<Session | null> {
  const own = sessionAtomFamily(sessionId);
  const isBlank = () => get(own)?.messages.length === 0 && !get(own)?.isProcessing;
  if (!isBlank() || (get(own)?.messageCount ?? 0) < LONG_CHAT) return desktopApi().getSessionMessages(sessionId);
  const end = await desktopApi().getSessionMessages(sessionId, END_OF_CHAT);
  if (end && isBlank()) set(own, mergeLoaded(get(own), end).session);
  // The end is drawn first; the window can't do that while it reads megabytes.
  await new Promise((resolve) => setTimeout(resolve, DRAWING_MS));
  try {
    return await desktopApi().getSessionMessages(sessionId);
  } catch (failure) {
    // The end alone would pass for the whole conversation.
    const shown = get(own);
    if (shown && shown.messages === end?.messages) set(own, { ...shown, messages: [] });
    throw failure;
  }
}

async function fetchMessages(get: Getter, set: Setter, sessionId: string): Promise<Session | null> {
  const loaded = await fetchEndFirst(get, set, sessionId);
  const current = get(sessionAtomFamily(sessionId));
  if (!loaded) return current;
  const { session, isStale } = mergeLoaded(current, loaded);
  set(sessionAtomFamily(sessionId), session);
  const finalId = findLastFinalMessageId(loaded.messages ?? []);
  const meta = get(sessionMetaMapAtom).get(sessionId);
  if (finalId && meta && meta.lastFinalMessageId !== finalId) {
    setMeta(get, set, { ...meta, lastFinalMessageId: finalId });
  }
  if (!isStale) setLoaded(get, set, sessionId, true);
  return session;
}

function loadSessionMessages(get: Getter, set: Setter, sessionId: string, isForced: boolean): Promise<Session | null> {
  if (isForced) {
    setLoaded(get, set, sessionId, false);
    sessionLoadingPromises.delete(sessionId);
  } else if (get(loadedSessionsAtom).has(sessionId)) {
    return Promise.resolve(get(sessionAtomFamily(sessionId)));
  }
  const known = sessionLoadingPromises.get(sessionId);
  if (known) return known;
  const loading = fetchMessages(get, set, sessionId).finally(() => {
    if (sessionLoadingPromises.get(sessionId) === loading) sessionLoadingPromises.delete(sessionId);
  });
  sessionLoadingPromises.set(sessionId, loading);
  return loading;
}

export const ensureSessionMessagesLoadedAtom = atom(null, (get, set, sessionId: string) =>
  loadSessionMessages(get, set, sessionId, false),
);
export const forceSessionMessagesReloadAtom = atom(null, (get, set, sessionId: string) =>
  loadSessionMessages(get, set, sessionId, true),
);
