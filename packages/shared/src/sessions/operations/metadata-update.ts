/*
 * Changes header fields of stored sessions through the persistence queue, which does the writing.
 * Most setters go through `updateSessionMetadata`, which checks that the session can be changed
 * and drops what may not be set. `saveSessionChanges` then queues the change, announces it to
 * listeners and waits for the write. Unbinding a project or folder walks all sessions instead and
 * saves directly, judging each by its newest value, saved or not.
 */
import { readHeaderLine } from '../format/jsonl.ts';
import { changeSessions } from './listing.ts';
import { announceSessionMetadata } from './metadata-events.ts';
import type { SessionMetadataChanges } from './metadata-events.ts';
import { fieldsWith } from '../fields.ts';
import { recoverSession } from '../writing/recovery.ts';
import { getSessionFilePath } from '../paths.ts';
import { sessionPersistenceQueue } from '../persistence-queue.ts';
import type { SessionFields, SessionMetadata } from '../types.ts';

const SETTABLE_FIELDS = [...fieldsWith('changedBy'), 'sdkCwd'] as const;

/** A change that names one of these without a value removes it; without a value for another, that one stays. */
const REMOVABLE_FIELDS: ReadonlySet<keyof SessionFields> = new Set([
  'lastReadMessageId',
  'hasUnread',
  'sharedUrl',
  'sharedId',
  'shareMode',
  'sharedMessageIds',
  'archivedAt',
  'projectId',
  'folderId',
  'kanbanColumn',
] as const);

/** Changes some header fields. Does nothing for a session that does not exist or can't be read. */
export async function updateSessionMetadata(
  root: string,
  sessionId: string,
  changes: SessionMetadataChanges,
): Promise<void> {
  if (canChange(root, sessionId)) await saveSessionChanges(root, sessionId, selectChanges(changes));
}

/**
 * Saves the fields as they are given, and tells whoever holds the session in memory before anyone can save it again.
 */
export async function saveSessionChanges(
  root: string,
  sessionId: string,
  changes: SessionMetadataChanges,
): Promise<void> {
  // No await may come between queueing and announcing: a holder of the session could use the gap
  // to save its old values over the change.
  sessionPersistenceQueue.enqueueChanges(root, sessionId, changes);
  announceSessionMetadata(root, sessionId, changes);
  await sessionPersistenceQueue.flush(sessionId);
  // A failure that the queue has kept becomes a rejection here. The listeners have heard of the
  // change by then, so a rejection does not mean that memory still has the old values.
  const failure = sessionPersistenceQueue.getFailure(root, sessionId);
  if (failure) throw failure;
}

export async function updateSessionSdkId(root: string, sessionId: string, sdkSessionId: string): Promise<void> {
  // Goes past `selectChanges`, so the id is saved just as it is given.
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
  // An empty list is a value too, so it clears the labels.
  return updateSessionMetadata(root, sessionId, { labels });
}

export function setSessionProjectId(root: string, sessionId: string, projectId?: string | null): Promise<void> {
  // With null or nothing given, the key stays in the change and holds undefined, which
  // `selectChanges` takes as a removal.
  return updateSessionMetadata(root, sessionId, { projectId: projectId ?? undefined });
}

export function setSessionFolderId(root: string, sessionId: string, folderId?: string | null): Promise<void> {
  return updateSessionMetadata(root, sessionId, { folderId: folderId ?? undefined });
}

export function archiveSession(root: string, sessionId: string): Promise<void> {
  return updateSessionMetadata(root, sessionId, { isArchived: true, archivedAt: Date.now() });
}

export function unarchiveSession(root: string, sessionId: string): Promise<void> {
  // `archivedAt` has to be named here: left out, the old time would stay in the header.
  return updateSessionMetadata(root, sessionId, { isArchived: false, archivedAt: undefined });
}

/** Takes every session, archived ones too, out of a project that is about to go; tells how many there were. */
export function unbindProjectFromSessions(root: string, projectId: string): Promise<number> {
  return unbindFromSessions(root, 'projectId', projectId);
}

export function unbindFolderFromSessions(root: string, folderId: string): Promise<number> {
  return unbindFromSessions(root, 'folderId', folderId);
}

/** A field of a listed session, or the newer value that is on its way to the disk. */
export function getLatestField<Field extends keyof SessionFields & keyof SessionMetadata>(
  root: string,
  listed: SessionMetadata,
  field: Field,
): SessionFields[Field] | undefined {
  let value = listed[field] as SessionFields[Field] | undefined;
  // Later snapshots win over earlier ones. One with `take` holds all fields, so its value counts
  // even when undefined; one with `changes` counts only if it names the field. A listed 'p1'
  // followed by `{ projectId: undefined }` thus gives undefined.
  for (const snapshot of sessionPersistenceQueue.getUnsaved(root, listed.id)) {
    if ('take' in snapshot) value = snapshot.take()[field];
    else if (field in snapshot.changes) value = (snapshot.changes as Partial<SessionFields>)[field];
  }
  return value;
}

async function unbindFromSessions(root: string, field: 'projectId' | 'folderId', id: string): Promise<number> {
  const updates = await changeSessions(root, (session) => {
    // The listed header can be older than a change still in the queue: a session just moved here
    // must be included, and one just moved away must keep its new place.
    if (getLatestField(root, session, field) !== id) return undefined;
    return saveSessionChanges(root, session.id, { [field]: undefined });
  });
  // Rejects with the first failed save, while the others still run on. The count is therefore
  // returned only when each save has succeeded.
  await Promise.all(updates);
  return updates.length;
}

function canChange(root: string, sessionId: string): boolean {
  // With work in the queue the file need not be readable yet, so it isn't asked.
  if (sessionPersistenceQueue.isBusy(root, sessionId)) return true;
  try {
    return readHeaderLine(getSessionFilePath(root, sessionId)).length > 0;
  } catch {
    // A missing or unreadable file gets one chance of recovery; only when that gives nothing is
    // the change dropped.
    return recoverSession(root, sessionId) !== undefined;
  }
}

function selectChanges(changes: SessionMetadataChanges): SessionMetadataChanges {
  const selected: Record<string, unknown> = {};
  // A removal needs the field in both lists. If `SETTABLE_FIELDS` holds all three, `{ name:
  // undefined, projectId: undefined, isFlagged: false }` becomes `{ projectId: undefined,
  // isFlagged: false }`: the name stays, the project goes, and false counts as a value.
  for (const field of SETTABLE_FIELDS) {
    if (changes[field] != null) selected[field] = changes[field];
    else if (field in changes && REMOVABLE_FIELDS.has(field)) selected[field] = undefined;
  }
  return selected;
}
