import { lstatSync, readdirSync } from 'node:fs';
import { attempt } from '@velto/core/attempt';
import { readEntries } from './entries.ts';

/** A link to itself leads to nothing either. */
const MISSING = ['ENOENT', 'ELOOP'];

/** A missing folder is an empty one; any other failure is thrown. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if (MISSING.includes((error as NodeJS.ErrnoException).code!)) return [];
    throw error;
  }
}

/** The names of the folders in it; none where it can't be read. */
export function foldersIn(folder: string): string[] {
  const entries = attempt(() => readEntries(folder), []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

/** Whether a new thing can have this folder. A drive without room for its file leaves an empty one behind. */
export function isFreeFolder(folder: string): boolean {
  const stats = lstatSync(folder, { throwIfNoEntry: false });
  return !stats || (stats.isDirectory() && namesIn(folder).length === 0);
}
