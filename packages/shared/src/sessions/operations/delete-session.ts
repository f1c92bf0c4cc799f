import { removeSession } from '../writing/remove-session.ts';
import { listArchivedSessions } from './listing.ts';

const DAY_MS = 86_400_000;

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
