import { lstatSync, readdirSync } from 'node:fs';

/** A missing folder is an empty one; any other failure is thrown. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/** Whether a new thing can have this folder. A drive without room for its file leaves an empty one behind. */
export function isFreeFolder(folder: string): boolean {
  const stats = lstatSync(folder, { throwIfNoEntry: false });
  return !stats || (stats.isDirectory() && namesIn(folder).length === 0);
}
