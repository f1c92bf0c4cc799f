import { existsSync, readdirSync, readlinkSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';

const mayLeadOut = (target: string) => isAbsolute(target) || target.split(/[\\/]/).includes('..');

/**
 * Whether a link in the folder leads out of it, or would from another place. A script makes no links, but it can move
 * one that is there, as in a virtual environment, to where a write was found harmless a moment ago.
 */
export const holdsMovableLink = (folder: string): boolean => existsSync(folder) && search(folder);

function search(folder: string): boolean {
  try {
    return readdirSync(folder, { withFileTypes: true }).some((entry) => {
      const path = join(folder, entry.name);
      return entry.isSymbolicLink() ? mayLeadOut(readlinkSync(path)) : entry.isDirectory() && search(path);
    });
  } catch {
    // A folder that was closed or moved meanwhile may hide one.
    return true;
  }
}
