import { readdirSync } from 'node:fs';

/** A missing folder is an empty one; any other failure is thrown. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
