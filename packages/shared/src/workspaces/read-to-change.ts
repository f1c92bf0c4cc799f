import { attempt } from '@velto/core/attempt';
import { readTextFile, safeJsonParse } from '../utils/disk/files.ts';
import { readForChange } from '../utils/disk/read-for-change.ts';
import { placeOf, type WorkspaceFile } from './places.ts';

/** What the file holds before it is changed; undefined when there is nothing in it. Throws for one that can't be used. */
export const readToChange = <T>(
  root: string,
  name: WorkspaceFile,
  isUsable: (stored: unknown) => stored is T,
): T | undefined => (holdsNothing(placeOf(root, name)) ? undefined : readForChange(placeOf(root, name), isUsable));

/** A power cut can leave nothing but zeros. */
export function holdsNothing(path: string): boolean {
  const text = readTextFile(path)?.replaceAll('\0', '').trim() || 'null';
  const stored: unknown = attempt(() => safeJsonParse(text));
  return stored === null || (typeof stored === 'object' && Object.keys(stored).length === 0);
}
