import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

/** A running program removes its locks and temporary files at any moment. */
function unlessGone<T>(read: () => T[]): T[] {
  try {
    return read();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/** What every file below the folder holds, a letter for each byte: for the search for a secret. */
export function storedTexts(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return unlessGone(() => storedTexts(path));
    return entry.isFile() ? unlessGone(() => [readFileSync(path, 'latin1')]) : [];
  });
}
