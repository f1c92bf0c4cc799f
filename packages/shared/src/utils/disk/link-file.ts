import { constants, copyFileSync, linkSync } from 'node:fs';

/**
 * Gives a file a second name, which must be free. Drives such as exFAT have no links; there the new name gets a copy,
 * which others can see for a moment before it is filled.
 */
export function linkFile(from: string, to: string): void {
  try {
    linkSync(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw error;
    copyFileSync(from, to, constants.COPYFILE_EXCL);
  }
}
