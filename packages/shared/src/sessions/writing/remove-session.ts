import { renameSync } from 'node:fs';
import { basename } from 'node:path';
import { debug } from '../../utils/debug.ts';
import { removeLargeWorkspaceFolder } from '../../utils/disk/remove-folder.ts';
import { isRecordOurs } from '../../workspaces/records.ts';
import { getSessionFilePath, getSessionPath } from '../paths.ts';
import { sessionPersistenceQueue } from '../persistence-queue.ts';
import { forgetSessionDeletion, isSessionDeleted, rememberSessionDeletion } from './deleted-sessions.ts';

/** Under this name no listing finds a session, while the rest of its folder goes. */
const setAside = (file: string) => `${file}.deleted`;

/** Throws, with the folder and the reason, when the session is still there afterwards. */
export async function removeSession(root: string, sessionId: string): Promise<void> {
  const folder = getSessionPath(root, sessionId);
  const file = getSessionFilePath(root, sessionId);
  sessionPersistenceQueue.cancel(sessionId, root);
  rememberSessionDeletion(folder);
  rename(file, setAside(file));
  try {
    await removeLargeWorkspaceFolder({ root, folder, mainFile: basename(setAside(file)) });
  } catch (error) {
    rename(setAside(file), file);
    forgetSessionDeletion(folder);
    throw error;
  }
}

/** Whatever hinders it hinders the removal too, which tells of it. */
function rename(from: string, to: string): void {
  try {
    renameSync(from, to);
  } catch (error) {
    debug('[sessions] Failed to rename:', from, error);
  }
}

/** For a folder without its session file: a crash may have cut off its deletion. */
export function finishDeletion(root: string, sessionId: string): void {
  if (!isRecordOurs(root, 'session', sessionId, basename(setAside(getSessionFilePath(root, sessionId))))) return;
  if (isSessionDeleted(getSessionPath(root, sessionId))) return;
  removeSession(root, sessionId).catch((error: unknown) => console.error('[sessions]', error));
}
