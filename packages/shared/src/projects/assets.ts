/*
 * Stores, lists and deletes the files in a project's assets folder, with the folder itself as the
 * only index. An upload passes through a fixed chain: the wished name is made portable, a free
 * path is chosen and claimed with an empty file, the content is filled in, and the result is
 * described from the disk. Listing uses the same description but passes over files that can't be
 * examined.
 */
import { existsSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { copyFile, rm, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { debug } from '../utils/debug.ts';
import { readEntries } from '../utils/disk/entries.ts';
import { noteRemoved, noteSavedFile } from '../utils/disk/file-changes.ts';
import { shortenFileName, toPortableName } from '../utils/disk/file-name.ts';
import { getMimeType } from '../utils/disk/files.ts';
import { isWorkspaceAway } from '../utils/disk/workspace-presence.ts';
import { ensureProjectAssetsDir, getProjectAssetsPath, projectExists } from './paths.ts';
import type { ProjectAsset, UploadProjectAssetInput } from './types.ts';

/** File systems allow 255; the rest is for a number and the like. */
const MAX_NAME_BYTES = 200;

/** Newest first. */
export function listProjectAssets(root: string, slug: string): ProjectAsset[] {
  // Comes before the folder is ensured, which would otherwise create one for a project that
  // doesn't exist.
  if (isWorkspaceAway(root) || !projectExists(root, slug)) return [];
  const folder = ensureProjectAssetsDir(root, slug);
  return readEntries(folder)
    .filter((entry) => entry.isFile())
    .flatMap((entry) => describeAsset(join(folder, entry.name)) ?? [])
    .toSorted((a, b) => b.uploadedAt - a.uploadedAt);
}

export async function uploadProjectAsset(
  root: string,
  slug: string,
  input: UploadProjectAssetInput,
): Promise<ProjectAsset> {
  if (!projectExists(root, slug)) throw new Error(`Project not found: ${slug}`);
  const folder = ensureProjectAssetsDir(root, slug);
  // Nothing is awaited between this choice and the claim in `writeAsset`, so parallel uploads of
  // one name in this process get different paths.
  const path = resolveUniqueAssetPath(folder, sanitizeAssetFilename(input.filename));
  await writeAsset(path, input);
  return readAsset(path);
}

/** Does nothing when the file is gone already. */
export function deleteProjectAsset(root: string, slug: string, filename: string): void {
  if (!isPathSegment(filename)) throw new Error(`Refusing to delete asset outside assets directory: ${filename}`);
  const path = join(getProjectAssetsPath(root, slug), filename);
  if (!projectExists(root, slug) || !existsSync(path)) return;
  try {
    rmSync(path);
    noteRemoved(path);
  } catch (error) {
    debug('[deleteProjectAsset] Failed to delete asset:', error);
    throw error;
  }
}

/** A plain file name that every system can hold, whatever was wished for. */
export function sanitizeAssetFilename(filename: string): string {
  // Splits at both separators on every system: `C:\temp\plan?.pdf` leaves `plan?.pdf`, and `/etc/`
  // leaves an empty text, which ends as `asset`.
  const name = filename.split(/[/\\]/).at(-1)!;
  return shortenFileName(toPortableName(name.replace(/^[\p{Cc}. ]+/u, '')), MAX_NAME_BYTES) || 'asset';
}

/**
 * Counts from 2 and keeps the last extension: a second `a.tar.gz` becomes `a.tar-2.gz`. The path
 * is free only at the moment of asking.
 */
export function resolveUniqueAssetPath(folder: string, filename: string): string {
  const extension = extname(filename);
  const stem = basename(filename, extension);
  let path = join(folder, filename);
  for (let number = 2; existsSync(path); number++) path = join(folder, `${stem}-${number}${extension}`);
  return path;
}

/** Beside all other work, since a file may be large and its drive slow. What breaks off leaves no half behind. */
export async function writeAsset(path: string, input: UploadProjectAssetInput): Promise<void> {
  // Taken at once, or the next upload of that name would choose the same path.
  writeFileSync(path, '', { flag: 'wx' });
  // The claim stays outside this block: if it fails because the file exists, the cleanup must not
  // delete that file.
  try {
    await fillAsset(path, input);
    noteSavedFile(path);
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
}

async function fillAsset(path: string, { base64, text, sourcePath }: UploadProjectAssetInput): Promise<void> {
  // Compared with null, so an empty text makes an empty asset. The first one given wins: base64,
  // then text, then the source path.
  if (base64 != null) await writeFile(path, Buffer.from(base64, 'base64'));
  else if (text != null) await writeFile(path, text, 'utf8');
  else if (!sourcePath) throw new Error('uploadProjectAsset requires one of: base64, text, sourcePath');
  else if (!existsSync(sourcePath)) throw new Error(`Source file does not exist: ${sourcePath}`);
  else await copyFile(sourcePath, path);
}

export function describeAsset(path: string): ProjectAsset | undefined {
  try {
    return readAsset(path);
  } catch (error) {
    debug('[listProjectAssets] Failed to examine asset:', path, error);
    return undefined;
  }
}

/**
 * Throws when the file is gone. The time is that of the last modification, so a later edit moves
 * an asset up the list.
 */
export function readAsset(path: string): ProjectAsset {
  const stats = statSync(path);
  return {
    filename: basename(path),
    sizeBytes: stats.size,
    mimeType: getMimeType(path),
    uploadedAt: stats.mtimeMs,
    absolutePath: path,
  };
}
