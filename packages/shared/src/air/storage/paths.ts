import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';
import { filesIn } from '../../utils/disk/file-queue.ts';
import { QueuedJson } from '../../utils/disk/queued-json.ts';

export const CANVAS_FILE = 'canvas.json';

/** Ids become names of folders and files. */
export const isStorableId = (id: unknown): id is string => isPathSegment(id) && !id.startsWith('.');

export function requireStorableId(id: string): string {
  if (!isStorableId(id)) throw new Error(`"${String(id)}" is not a valid id.`);
  return id;
}

export const getCanvasesPath = (root: string): string => join(root, 'canvases');

export const getCanvasPath = (root: string, canvasId: string, ...inside: string[]): string =>
  join(getCanvasesPath(root), requireStorableId(canvasId), ...inside);

/** One of the JSON files of a canvas. A change is seen at once, and on the disk when `canvasWritten` settles. */
export const canvasJson = (root: string, canvasId: string, ...inside: string[]): QueuedJson =>
  new QueuedJson(getCanvasPath(root, canvasId), ...inside);

/** Settles when all that was changed on the canvas until now is on the disk; rejects when it is not. */
export const canvasWritten = (root: string, canvasId: string): Promise<void> =>
  filesIn(getCanvasPath(root, canvasId)).written();
