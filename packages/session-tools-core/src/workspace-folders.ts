import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { OWN_FOLDER } from '@velto/core/paths';

export function isFile(path: string): boolean {
  return attempt(() => statSync(path).isFile(), false);
}

/** Where the workspace keeps its sources, skills and the like, each in a folder. In its place there may be a file. */
export function folderOf(root: string, name: string): string {
  const [usual, own] = [join(root, name), join(root, OWN_FOLDER, name)];
  return isFile(usual) || existsSync(own) ? own : usual;
}
