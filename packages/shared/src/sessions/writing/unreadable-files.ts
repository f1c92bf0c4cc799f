import { constants, copyFileSync, statSync } from 'node:fs';

/**
 * Keeps a copy of a session file that could not be read whole, before the next save replaces it with what could.
 * Returns the copy's path, or nothing when the file is empty or gone.
 */
export function keepUnreadableFile(sessionFile: string): string | undefined {
  const stats = statSync(sessionFile, { throwIfNoEntry: false });
  if (!stats?.size) return undefined;
  // Named by the file's own time, so that reading a damaged file again makes no further copy.
  const copy = `${sessionFile}.unreadable-${Math.trunc(stats.mtimeMs)}`;
  try {
    copyFileSync(sessionFile, copy, constants.COPYFILE_EXCL);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  return copy;
}
