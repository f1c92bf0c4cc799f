import { removeLargeWorkspaceFolder } from '../../utils/disk/remove-folder.ts';
import { listArchivedSessions } from './listing.ts';
import { getSessionPath } from '../paths.ts';
import { sessionPersistenceQueue } from '../persistence-queue.ts';
import { forgetSessionDeletion, rememberSessionDeletion } from '../writing/deleted-sessions.ts';

const DAY_MS = 86_400_000;

/** Throws, with the folder and the reason, when the session is still there afterwards. */
export async function removeSession(root: string, sessionId: string): Promise<void> {
  const folder = getSessionPath(root, sessionId);
  sessionPersistenceQueue.cancel(sessionId, root);
  rememberSessionDeletion(folder);
  try {
    await removeLargeWorkspaceFolder(root, folder, 'session.jsonl');
  } catch (error) {
    forgetSessionDeletion(folder);
    throw error;
  }
}

/** For tidying up, where nobody waits for a reason. True when the folder is gone afterwards. */
export async function deleteSession(root: string, sessionId: string): Promise<boolean> {
  try {
    await removeSession(root, sessionId);
    return true;
  } catch (error) {
    console.error(`[sessions] Failed to delete session ${sessionId}:`, error);
    return false;
  }
}

/** Deletes what was archived longer ago than the given days; tells how many sessions went. */
export async function deleteOldArchivedSessions(root: string, retentionDays: number): Promise<number> {
  const cutOff = Date.now() - retentionDays * DAY_MS;
  let deleted = 0;
  for (const { id, archivedAt, lastUsedAt } of listArchivedSessions(root)) {
    if ((archivedAt ?? lastUsedAt) < cutOff && (await deleteSession(root, id))) deleted++;
  }
  return deleted;
}
