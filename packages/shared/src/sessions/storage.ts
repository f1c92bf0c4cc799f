/*
 * Creates, loads, saves and clears the sessions of a workspace, and passes on the operations built
 * around them. Writes go through the persistence queue, which is flushed before a save returns.
 * Loads read the session file, fall back on recovery if it can't be read, and tell the queue which
 * header they saw. A session is known by its folder, so the id and root that a caller gives
 * outrank those in the file. Whoever opens or loads a folder first clears the note that it was
 * deleted.
 */
import { existsSync } from 'node:fs';
import { stampOfFile } from '../utils/disk/files.ts';
import { noteSetAsideFile } from '../utils/disk/json-store.ts';
import { perf } from '../utils/perf.ts';
import { readSessionFile, readSessionFileInSlices, type SessionFileContent } from './format/jsonl.ts';
import { followWorkspace } from './format/portable-path.ts';
import { listActiveSessions } from './operations/listing.ts';
import { ensureSessionDir, ensureSessionsDir, generateSessionId, getSessionFilePath, getSessionPath } from './paths.ts';
import { sessionPersistenceQueue } from './persistence-queue.ts';
import { DEFAULT_TOKEN_USAGE, pickSessionFields } from './types.ts';
import type { FieldWith, SessionFields, StoredSession } from './types.ts';
import { forgetSessionDeletion } from './writing/deleted-sessions.ts';
import { recoverSession } from './writing/recovery.ts';
import { keepUnreadableFile } from './writing/unreadable-files.ts';

export * from './operations/copied-sessions.ts';
export * from './operations/delete-session.ts';
export { removeSession } from './writing/remove-session.ts';
export * from './operations/listing.ts';
export * from './operations/metadata-update.ts';
export * from './operations/plan-execution.ts';
export { onSessionMetadataSaved } from './operations/metadata-events.ts';

/**
 * What a caller may decide about a new session; the id, the times and the root are set by
 * createSession.
 */
type CreateStoredSessionOptions = Partial<
  Pick<SessionFields, FieldWith<'given'> | 'colleagueId' | 'triggeredBy' | 'agentWords'>
>;

/**
 * Enough to find and continue a session, without its messages.
 */
type SessionIdentity = Pick<SessionFields, 'id' | 'sdkSessionId' | 'workspaceRootPath' | 'name'> &
  Pick<SessionFields, 'createdAt' | 'lastUsedAt' | 'sdkCwd' | 'workingDirectory'>;

export async function createSession(root: string, options: CreateStoredSessionOptions = {}): Promise<SessionFields> {
  ensureSessionsDir(root);
  // No await between the two: another creation could take the same id.
  const id = generateSessionId(root);
  const folder = openSessionDir(root, id);
  const now = Date.now();
  // The options come first, so that they can't override the id, the root or the times.
  const session = pickSessionFields<SessionFields>({
    ...options,
    id,
    workspaceRootPath: root,
    createdAt: now,
    lastUsedAt: now,
    sdkCwd: options.workingDirectory ?? folder,
  });
  await saveEmptySession(session);
  return session;
}

export async function getOrCreateSessionById(root: string, sessionId: string): Promise<SessionIdentity> {
  // Loading includes recovery, so a damaged session is brought back before an empty one is made in
  // its place.
  const existing = loadSession(root, sessionId);
  if (existing) return pickIdentity(existing);
  const now = Date.now();
  const sdkCwd = openSessionDir(root, sessionId);
  const session: SessionFields = { id: sessionId, workspaceRootPath: root, sdkCwd, createdAt: now, lastUsedAt: now };
  await saveEmptySession(session);
  return session;
}

export async function getOrCreateLatestSession(root: string): Promise<SessionIdentity> {
  // The listing has the last written session first.
  const latest = listActiveSessions(root)[0];
  if (!latest) return createSession(root);
  const { id, sdkSessionId, workspaceRootPath, name, createdAt, lastUsedAt } = latest;
  // Unlike a newly created session, this one comes without its working directories.
  return { id, sdkSessionId, workspaceRootPath, name, createdAt, lastUsedAt };
}

export async function saveSession(session: StoredSession): Promise<void> {
  // The queue works by session, so the flush waits for this id and not for everything that is
  // queued.
  sessionPersistenceQueue.enqueue(session);
  await sessionPersistenceQueue.flush(session.id);
}

export function loadSession(root: string, sessionId: string): StoredSession | undefined {
  return perf.measureSync('session.loadSession', () => readStoredSession(root, sessionId), { sessionId });
}

/** The same, while the process goes on answering. */
export async function loadSessionInSlices(root: string, sessionId: string): Promise<StoredSession | undefined> {
  const file = getSessionFilePath(root, sessionId);
  // Taken before the reading starts, so that any write during it shows as a different stamp.
  const stamp = stampOfFile(file);
  const content = await readSessionFileInSlices(file);
  // What somebody has written meanwhile is missing in it.
  const isCurrent = content && stampOfFile(file) === stamp;
  // A file that changed, is missing or can't be read goes the synchronous way, where nothing can
  // come between and recovery is tried.
  return isCurrent ? takeContent(root, sessionId, content) : loadSession(root, sessionId);
}

export async function clearSessionMessages(root: string, sessionId: string): Promise<void> {
  // A snapshot in the queue may hold newer fields than the file.
  while (sessionPersistenceQueue.isBusy(root, sessionId)) await sessionPersistenceQueue.flush(sessionId);
  const session = loadSession(root, sessionId);
  if (!session) return;
  // Leaving out the backend id with the messages makes canUpdateSdkCwd true again.
  const { sdkSessionId: _sdkSessionId, ...kept } = session;
  // Spread into a new object, so that sessions don't share and change the one default.
  await saveSession({ ...kept, messages: [], tokenUsage: { ...DEFAULT_TOKEN_USAGE } });
}

/** Whether the backend's working directory may still change: nothing was said yet. */
export function canUpdateSdkCwd(session: Pick<StoredSession, 'messages' | 'sdkSessionId'>): boolean {
  return session.messages.length === 0 && !session.sdkSessionId;
}

function readStoredSession(root: string, sessionId: string): StoredSession | undefined {
  const file = getSessionFilePath(root, sessionId);
  // A missing file means no session; recovery is only for one that exists but can't be read.
  if (!existsSync(file)) return undefined;
  const content = readSessionFile(file);
  if (content) return takeContent(root, sessionId, content);
  forgetSessionDeletion(getSessionPath(root, sessionId));
  return recoverSession(root, sessionId)?.session;
}

function takeContent(root: string, sessionId: string, content: SessionFileContent): StoredSession {
  // Somebody may have put a deleted folder back.
  forgetSessionDeletion(getSessionPath(root, sessionId));
  if (content.unreadableLines > 0) {
    reportUnreadableLines(getSessionFilePath(root, sessionId), content.unreadableLines);
  }
  // Lets the queue know the state on disk that this load, and so the next save, starts from.
  sessionPersistenceQueue.noteLoaded(root, sessionId, content.header);
  // The file may have come from another workspace or session, and a save goes where the record says.
  const { session } = content;
  // Folders recorded under the old root are carried over to the present one; this needs the
  // recorded root, which the next line replaces.
  const folders = followWorkspace(session, session.workspaceRootPath, root);
  // The order matters: moved folders replace the recorded ones, and the id and root of the caller
  // win over both.
  return { ...session, ...folders, id: sessionId, workspaceRootPath: root };
}

/** The next save writes only what was read, so the file as it was is kept beside it. */
function reportUnreadableLines(file: string, count: number): void {
  // A failed copy is only logged, since the session can still be shown with the lines that were
  // read.
  try {
    const copy = keepUnreadableFile(file);
    // No copy, no notice: there would be nothing to point to.
    if (copy) noteSetAsideFile({ path: file, copy });
  } catch (error) {
    console.error(`[sessions] ${count} unreadable lines left out of ${file}, which could not be copied:`, error);
  }
}

function openSessionDir(root: string, sessionId: string): string {
  // Before the folder is made, so that an id deleted earlier can be used again.
  forgetSessionDeletion(getSessionPath(root, sessionId));
  return ensureSessionDir(root, sessionId);
}

async function saveEmptySession(session: SessionFields): Promise<void> {
  await saveSession({ ...session, messages: [], tokenUsage: { ...DEFAULT_TOKEN_USAGE } });
}

/**
 * Picks field by field, so that the messages and the rest of the loaded record stay behind.
 */
function pickIdentity(session: StoredSession): SessionIdentity {
  const { id, sdkSessionId, workspaceRootPath, name, createdAt, lastUsedAt, sdkCwd, workingDirectory } = session;
  return { id, sdkSessionId, workspaceRootPath, name, createdAt, lastUsedAt, sdkCwd, workingDirectory };
}
