import { readHeaderLine } from './jsonl.ts';
import { listSessions } from './listing.ts';
import { announceSessionMetadata } from './metadata-events.ts';
import type { SessionMetadataChanges } from './metadata-events.ts';
import { getSessionFilePath } from './paths.ts';
import { sessionPersistenceQueue } from './persistence-queue.ts';
import type { SessionFields } from './types.ts';

/** A change without a value leaves these as they are. */
const SETTABLE_FIELDS = [
  'isFlagged',
  'name',
  'sessionStatus',
  'labels',
  'enabledSourceSlugs',
  'workingDirectory',
  'sdkCwd',
  'permissionMode',
  'model',
  'llmConnection',
  'isArchived',
] as const satisfies readonly (keyof SessionFields)[];

/** A change that names one of these without a value removes it. */
const REMOVABLE_FIELDS = [
  'lastReadMessageId',
  'hasUnread',
  'sharedUrl',
  'sharedId',
  'shareMode',
  'sharedMessageIds',
  'archivedAt',
  'projectId',
  'folderId',
] as const satisfies readonly (keyof SessionFields)[];

/** Changes some header fields. Does nothing for a session that does not exist or can't be read. */
export async function updateSessionMetadata(
  root: string,
  sessionId: string,
  changes: SessionMetadataChanges,
): Promise<void> {
  if (canChange(root, sessionId)) await saveSessionChanges(root, sessionId, selectChanges(changes));
}

/** Saves the fields as they are given, and tells whoever holds the session in memory before anyone can save it again. */
export async function saveSessionChanges(
  root: string,
  sessionId: string,
  changes: SessionMetadataChanges,
): Promise<void> {
  sessionPersistenceQueue.enqueueChanges(root, sessionId, changes);
  announceSessionMetadata(root, sessionId, changes);
  await sessionPersistenceQueue.flush(sessionId);
}

export async function updateSessionSdkId(root: string, sessionId: string, sdkSessionId: string): Promise<void> {
  if (canChange(root, sessionId)) await saveSessionChanges(root, sessionId, { sdkSessionId });
}

export function flagSession(root: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(root, sessionId, { isFlagged: true });
}

export function unflagSession(root: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(root, sessionId, { isFlagged: false });
}

export function setSessionStatus(root: string, sessionId: string, sessionStatus: string): Promise<void> {
  return updateSessionMetadata(root, sessionId, { sessionStatus });
}

export function setSessionLabels(root: string, sessionId: string, labels: string[]): Promise<void> {
  return updateSessionMetadata(root, sessionId, { labels });
}

export function setSessionProjectId(root: string, sessionId: string, projectId?: string | null): Promise<void> {
  return updateSessionMetadata(root, sessionId, { projectId: projectId ?? undefined });
}

export function setSessionFolderId(root: string, sessionId: string, folderId?: string | null): Promise<void> {
  return updateSessionMetadata(root, sessionId, { folderId: folderId ?? undefined });
}

export function archiveSession(root: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(root, sessionId, { isArchived: true, archivedAt: Date.now() });
}

export function unarchiveSession(root: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(root, sessionId, { isArchived: false, archivedAt: undefined });
}

/** Takes every session, archived ones too, out of a project that is about to go; tells how many there were. */
export function unbindProjectFromSessions(root: string, projectId: string): Promise<number> {
  return unbindFromSessions(root, 'projectId', projectId);
}

export function unbindFolderFromSessions(root: string, folderId: string): Promise<number> {
  return unbindFromSessions(root, 'folderId', folderId);
}

async function unbindFromSessions(root: string, field: 'projectId' | 'folderId', id: string): Promise<number> {
  // A snapshot that still waits may just have put its session there.
  await sessionPersistenceQueue.flushAll();
  const bound = listSessions(root).filter((session) => session[field] === id);
  for (const session of bound) await saveSessionChanges(root, session.id, { [field]: undefined });
  return bound.length;
}

function canChange(root: string, sessionId: string): boolean {
  if (sessionPersistenceQueue.isBusy(root, sessionId)) return true;
  try {
    return readHeaderLine(getSessionFilePath(root, sessionId)).length > 0;
  } catch {
    return false;
  }
}

function selectChanges(changes: SessionMetadataChanges): SessionMetadataChanges {
  const selected: Record<string, unknown> = {};
  for (const field of SETTABLE_FIELDS) if (changes[field] != null) selected[field] = changes[field];
  for (const field of REMOVABLE_FIELDS) if (field in changes) selected[field] = changes[field] ?? undefined;
  return selected;
}
