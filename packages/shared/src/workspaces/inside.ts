import { realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { normalizePath, pathStartsWith } from '@velto/core/paths';
import { tryReadJsonFileSync } from '../utils/disk/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { expandPath, toPortablePath } from '../utils/paths.ts';
import { placeOf } from './places.ts';

/** Stands between the place of a workspace and what lies in it, as in "~/shop/./docs". */
const MARK = /[\\/]\.(?=[\\/]|$)/;

/** By workspace, where it lay before it was moved. */
const earlierPlaces = new Map<string, readonly string[]>();

export const noteEarlierPlaces = (root: string, places: readonly string[] = []): void =>
  void earlierPlaces.set(root, places);

/** What follows the folder in the path; undefined for a path elsewhere. */
const restBelow = (folder: string, path: string): string | undefined =>
  path === folder || pathStartsWith(path, folder) ? path.slice(folder.length) : undefined;

function realPath(path: string): string {
  return attempt(() => realpathSync.native(path), path);
}

/**
 * How the files of a workspace name a folder. Of what lies in it, only what follows the mark counts: the workspace
 * can be moved, copied or cloned. An older version takes the whole for a path, and finds the same folder.
 */
export function storePath(root: string, path: string): string {
  const inside = restBelow(root, path) ?? restBelow(realPath(root), realPath(path));
  return inside === undefined ? toPortablePath(path) : `${toPortablePath(root)}/.${normalizePath(inside)}`;
}

/** A path that somebody wrote without a beginning is meant from the workspace on. */
export function openPath(root: string, stored: string): string {
  const mark = MARK.exec(stored);
  return mark ? join(root, stored.slice(mark.index + mark[0].length)) : folderHere(root, expandPath(stored, root));
}

const workspaceIdAt = (folder: string): unknown => {
  const config = tryReadJsonFileSync(placeOf(folder, 'config.json'));
  return isRecord(config) ? config.id : undefined;
};

/** Settings are read again and again, and a folder that belongs to the workspace's original always will. */
const known = new Map<string, string>();

/**
 * Files without the mark name a folder as it was called where they were written: in a copy that is the original, on
 * whose files an agent would work.
 */
function folderHere(root: string, path: string): string {
  if (restBelow(root, path) !== undefined) return path;
  const earlier = earlierPlaces.get(root)?.find((place) => restBelow(place, path) !== undefined);
  if (earlier) return join(root, restBelow(earlier, path)!);
  const key = `${root}\n${path}`;
  const here = known.get(key) ?? findHere(root, path);
  known.set(key, here);
  return here;
}

function findHere(root: string, path: string): string {
  const id = workspaceIdAt(root);
  for (let place = path; id && dirname(place) !== place; place = dirname(place)) {
    if (workspaceIdAt(place) === id) return join(root, restBelow(place, path)!);
  }
  return path;
}
