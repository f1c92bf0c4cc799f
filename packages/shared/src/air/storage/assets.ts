/*
 * Lists, adds and deletes the files in a canvas's assets folder, which callers address by paths
 * relative to it. Adding cleans such a path until it fits, whereas deleting refuses one that leads
 * out, since a corrected path could hit another file. Both deletions look the path up first and do
 * nothing if it is missing or the canvas is foreign.
 */
import { existsSync, readdirSync, realpathSync, rmdirSync, rmSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { readEntries } from '../../utils/disk/entries.ts';
import { noteRemoved } from '../../utils/disk/file-changes.ts';
import { makeFolder } from '../../utils/disk/make-folder.ts';
import {
  describeAsset,
  readAsset,
  resolveUniqueAssetPath,
  sanitizeAssetFilename,
  writeAsset,
} from '../../projects/assets.ts';
import { isRecordForeign } from '../../workspaces/records.ts';
import type { CanvasAssetInfo, CanvasAssetUpload } from '../types.ts';
import { getCanvasPath } from './paths.ts';

const assetsOf = (root: string, canvasId: string) => getCanvasPath(root, canvasId, 'assets');
/**
 * With forward slashes on every platform, so that the path reads the same on Windows.
 */
const relativeUnder = (folder: string, path: string) => relative(folder, path).split(sep).join('/');
const partsOf = (path: string) => path.split(/[/\\]/).filter((part) => part !== '' && part !== '.');

const filesBelow = (folder: string): string[] =>
  readEntries(folder).flatMap((entry) => {
    const path = join(folder, entry.name);
    return entry.isDirectory() ? filesBelow(path) : entry.isFile() ? path : [];
  });

/** The newest first. */
export function listCanvasAssets(root: string, canvasId: string): CanvasAssetInfo[] {
  const folder = assetsOf(root, canvasId);
  if (!existsSync(folder)) return [];
  return filesBelow(folder)
    .flatMap((path) => describeAsset(path) ?? [])
    .map((asset) => Object.assign(asset, { relativePath: relativeUnder(folder, asset.absolutePath) }))
    .toSorted((a, b) => b.uploadedAt - a.uploadedAt);
}

export async function uploadCanvasAsset(
  root: string,
  canvasId: string,
  input: CanvasAssetUpload,
): Promise<CanvasAssetInfo> {
  // Only null and undefined count as missing, so an empty text still makes an asset.
  if ((input.base64 ?? input.text ?? input.sourcePath) == null) {
    throw new Error('uploadCanvasAsset requires one of: base64, text, sourcePath');
  }
  const path = freeAssetPath(root, canvasId, input);
  await writeAsset(path, input);
  return { ...readAsset(path), relativePath: relativeUnder(assetsOf(root, canvasId), path) };
}

/** Where a new asset of this name goes; its folder is made. */
export function freeAssetPath(
  root: string,
  canvasId: string,
  { filename, relativePath = '' }: CanvasAssetUpload,
): string {
  const assets = assetsOf(root, canvasId);
  const parts = partsOf(relativePath).filter((part) => part !== '..');
  // "docs/a.png" gives the folder "docs" and the name "a.png". A path that ends in a slash is all
  // folder, so "docs/" takes the name from `filename`, as an empty path does.
  const name = (/[/\\]$/.test(relativePath) ? undefined : parts.pop()) ?? filename;
  const folder = join(assets, ...parts.map(sanitizeAssetFilename));
  makeFolder(folder);
  return resolveUniqueAssetPath(folder, sanitizeAssetFilename(name));
}

/** Nothing when there is nothing to delete. */
function findInside(assets: string, relativePath: string, kind: string): string | undefined {
  const parts = partsOf(relativePath);
  const refusal = new Error(`Refusing to delete ${kind} outside assets directory: ${relativePath}`);
  if (parts.includes('..')) throw refusal;
  const path = join(assets, ...parts);
  // No parts means the assets folder itself, which is never deleted from here.
  if (parts.length === 0 || !existsSync(path)) return undefined;
  // A folder on the way can be a link.
  if (relativeUnder(realpathSync(assets), realpathSync(dirname(path))).split('/')[0] === '..') throw refusal;
  // The path as joined, not resolved: if its last part is a link, the link is deleted and not what
  // it points to.
  return path;
}

export function deleteCanvasAsset(root: string, canvasId: string, relativePath: string): void {
  const assets = assetsOf(root, canvasId);
  const path = findInside(assets, relativePath, 'asset');
  if (!path || isRecordForeign(root, 'canvas', canvasId)) return;
  // Without `recursive` this throws on a folder, so a folder can only go through the function
  // below.
  rmSync(path);
  noteRemoved(path);
  // Clears folders that the deletion left empty, upwards until one still holds something or the
  // assets folder is reached. After "a/b/c.png" is gone, "b" goes first and then "a", if nothing
  // else is in them.
  for (let folder = dirname(path); folder !== assets && readdirSync(folder).length === 0; folder = dirname(folder)) {
    rmdirSync(folder);
  }
}

export function deleteCanvasAssetFolder(root: string, canvasId: string, relativePath: string): void {
  const path = findInside(assetsOf(root, canvasId), relativePath, 'folder');
  if (!path || isRecordForeign(root, 'canvas', canvasId)) return;
  rmSync(path, { recursive: true });
  noteRemoved(path);
}
