/*
 * Finds a folder's icon file; the earliest ending in `ICON_EXTENSIONS` wins.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { ICON_EXTENSIONS } from './constants.ts';

export function findIconFile(dir: string): string | undefined {
  return ICON_EXTENSIONS.map((extension) => join(dir, `icon${extension}`)).find((path) => existsSync(path));
}
