import { join } from 'node:path';
import { isPathSegment } from '@velto/core/path-segment';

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
