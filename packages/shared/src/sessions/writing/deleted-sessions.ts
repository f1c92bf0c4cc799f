import { resolve } from 'node:path';

/**
 * Folders of sessions that this process deleted. An agent that is still ending its turn saves once more after the user
 * deleted the session, and that save would bring the folder back.
 */
const deleted = new Set<string>();

export function rememberSessionDeletion(sessionDir: string): void {
  deleted.add(resolve(sessionDir));
}

/** For a session that is created or imported under the id of a deleted one. */
export function forgetSessionDeletion(sessionDir: string): void {
  deleted.delete(resolve(sessionDir));
}

export function isSessionDeleted(sessionDir: string): boolean {
  return deleted.has(resolve(sessionDir));
}
