/*
 * Keeps the icon files of statuses in an "icons" folder beside the status list. Built-in and
 * downloaded icons are written to the folder of one place, while a lookup goes through every place
 * the list may have. A file's name is the status id plus an extension, so ids are checked before
 * they become part of a path.
 */
import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { ICON_EXTENSIONS, isIconUrl } from '../icons/constants.ts';
import { downloadIcon } from '../icons/download.ts';
import { debug } from '../utils/debug.ts';
import { createFile } from '../utils/disk/files.ts';
import { everyPlaceOf, placeOf } from '../workspaces/places.ts';
import { DEFAULT_ICON_SVGS } from './defaults.ts';
import type { StatusConfig } from './types.ts';

const besideList = (path: string) => join(dirname(path), 'icons');
const iconsFolder = (root: string) => besideList(placeOf(root, 'statuses/config.json'));

/** Writes the built-in icons that are missing; a failure leaves the statuses without them. */
export function ensureDefaultIconFiles(workspaceRootPath: string): void {
  const folder = iconsFolder(workspaceRootPath);
  try {
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    console.error('[ensureDefaultIconFiles] Failed to create icons folder:', error);
    return;
  }
  for (const [id, svg] of Object.entries(DEFAULT_ICON_SVGS)) {
    const path = join(folder, `${id}.svg`);
    // Only the same file name counts: an edited done.svg is kept, but a done.png does not stop
    // done.svg from being written.
    if (existsSync(path)) continue;
    try {
      void createFile(path, svg);
    } catch (error) {
      console.error(`[ensureDefaultIconFiles] Failed to write ${id}.svg:`, error);
    }
  }
}

export function findStatusIcon(workspaceRootPath: string, statusId: string): string | undefined {
  const folders = everyPlaceOf(workspaceRootPath, 'statuses/config.json').map(besideList);
  // The folder's rank comes first and the extension's second; the first file that exists wins.
  return folders.flatMap((folder) => iconPaths(folder, statusId)).find((path) => existsSync(path));
}

export function statusNeedsIconDownload(workspaceRootPath: string, status: StatusConfig): boolean {
  return isPathSegment(status.id) && isIconUrl(status.icon) && !findStatusIcon(workspaceRootPath, status.id);
}

/** Leaves exactly one icon file for the status; nothing is touched when the download fails. */
export async function downloadStatusIcon(
  workspaceRootPath: string,
  statusId: string,
  iconUrl: string,
): Promise<string | undefined> {
  // Anyone can write any id into a workspace's file; "../../x" would write and delete outside the icons folder.
  if (!isPathSegment(statusId)) return undefined;
  const folder = iconsFolder(workspaceRootPath);
  try {
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    debug('[downloadStatusIcon] Failed to create icons folder:', error);
    return undefined;
  }
  // The download comes before any deletion, so that a failure leaves the old icon in use.
  const saved = await downloadIcon(folder, iconUrl, 'Statuses', statusId);
  if (!saved) return undefined;
  try {
    const others = iconPaths(folder, statusId).filter((path) => basename(path) !== basename(saved));
    for (const path of others) rmSync(path, { force: true });
    debug(`[downloadStatusIcon] Icon saved for ${statusId}: ${saved}`);
  } catch (error) {
    // The new icon is already in place, so a failed deletion is logged and its path still
    // returned.
    debug(`[downloadStatusIcon] Failed to delete an old icon of ${statusId}:`, error);
  }
  return saved;
}

function iconPaths(folder: string, statusId: string): string[] {
  // An id that is no plain path segment yields no candidates, so nothing outside the folder can be
  // found.
  if (!isPathSegment(statusId)) return [];
  return ICON_EXTENSIONS.map((extension) => join(folder, statusId + extension));
}
