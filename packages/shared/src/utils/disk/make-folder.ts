import { accessSync, constants, existsSync, mkdirSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { requirePresentAbove, workspaceAbove } from './workspace-presence.ts';

/**
 * With those above it. Answers the first one that was missing. Whoever is about to save there is refused while the
 * workspace is away, also where another one has a folder of that name.
 */
export function makeFolder(path: string): string | undefined {
  requirePresentAbove(path);
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory()) return undefined;
  const root = workspaceAbove(path);
  try {
    return root === undefined ? mkdirSync(path, { recursive: true }) : makeBelow(root, path);
  } catch (error) {
    // Of a drive that can only be read, Node says that the folder doesn't exist.
    let above = dirname(path);
    while (!existsSync(above) && above !== dirname(above)) above = dirname(above);
    accessSync(above, constants.W_OK);
    throw error;
  }
}

/** Never the workspace itself: if its drive goes away in this moment, a new one would stand in its empty place. */
function makeBelow(root: string, path: string): string | undefined {
  const missing: string[] = [];
  for (let folder = path; folder !== root && !existsSync(folder); folder = dirname(folder)) missing.unshift(folder);
  for (const folder of missing) {
    try {
      mkdirSync(folder);
    } catch (error) {
      // Another process was faster.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
  return missing[0];
}
