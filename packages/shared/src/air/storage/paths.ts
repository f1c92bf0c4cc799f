import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { filesIn, type FileQueue } from '../../utils/disk/file-queue.ts';
import { requireWorkspacePresent } from '../../utils/disk/workspace-presence.ts';
import { hideFolder } from '../../workspaces/git-ignore.ts';
import { getRecordsPath } from '../../workspaces/records.ts';

export const CANVAS_FILE = 'canvas.json';

/** Ids become names of folders and files. */
export const isStorableId = (id: unknown): id is string => isPathSegment(id) && !id.startsWith('.');

export function requireStorableId(id: string): string {
  if (!isStorableId(id)) throw new Error(`"${String(id)}" is not a valid id.`);
  return id;
}

export const getCanvasesPath = (root: string): string => getRecordsPath(root, 'canvas');

export const getCanvasPath = (root: string, canvasId: string, ...inside: string[]): string =>
  join(getCanvasesPath(root), requireStorableId(canvasId), ...inside);

/** All that a canvas keeps as JSON is changed through it, in order. */
export const filesOf = (root: string, canvasId: string): FileQueue => filesIn(getCanvasPath(root, canvasId));

export function writeJson(root: string, canvasId: string, path: string, value: unknown): void {
  requireWorkspacePresent(root);
  hideFolder(getCanvasPath(root, canvasId));
  filesOf(root, canvasId).write(path, JSON.stringify(value, null, 2));
}

/** Settles when all that was changed on the canvas until now is on the disk; rejects when it is not. */
export const canvasWritten = (root: string, canvasId: string): Promise<void> => filesOf(root, canvasId).written();
