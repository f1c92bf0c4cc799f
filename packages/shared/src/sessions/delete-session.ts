import { rmSync } from 'node:fs';
import { listArchivedSessions } from './listing.ts';
import { getSessionPath } from './paths.ts';
import { sessionPersistenceQueue } from './persistence-queue.ts';
import { forgetSessionDeletion, rememberSessionDeletion } from './writing/deleted-sessions.ts';

const DAY_MS = 86_400_000;

/** True when the folder is gone afterwards. */
export function deleteSession(root: string, sessionId: string): boolean {
  const folder = getSessionPath(root, sessionId);
  try {
    sessionPersistenceQueue.cancel(sessionId, root);
    rememberSessionDeletion(folder);
    // Windows keeps a folder for a moment while one of its files is still open.
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 20 });
    return true;
  } catch (error) {
    console.error(`[sessions] Failed to delete session ${sessionId}:`, error);
    forgetSessionDeletion(folder);
    return false;
  }
}

/** Deletes what was archived longer ago than the given days; tells how many sessions went. */
export function deleteOldArchivedSessions(root: string, retentionDays: number): number {
  const cutOff = Date.now() - retentionDays * DAY_MS;
  return listArchivedSessions(root)
    .filter((session) => (session.archivedAt ?? session.lastUsedAt) < cutOff)
    .filter((session) => deleteSession(root, session.id)).length;
}
