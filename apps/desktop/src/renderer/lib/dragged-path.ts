import type { DragEvent } from 'react';
import { ownWorkspaceId } from './navigation/window-address.ts';
import { get, KEYS, set } from './storage.ts';

const PATH_TYPE = 'application/x-velto-path';

/** Props for what can be dragged into a composer, which attaches it. */
export const dragsPath = (path: string) => ({
  draggable: true,
  onDragStart(event: DragEvent) {
    event.stopPropagation();
    // A dragged picture brings its thumbnail as a file, which would be attached in the place of the original.
    event.dataTransfer.items.clear();
    event.dataTransfer.setData(PATH_TYPE, path);
    event.dataTransfer.setData('text/plain', path);
    event.dataTransfer.effectAllowed = 'copy';
    set(KEYS.draggedPath, path, ownWorkspaceId());
  },
});

export const bringsPath = ({ types }: DataTransfer): boolean => types.includes(PATH_TYPE);

/**
 * The paths that were dragged here, one a line, if a window of this workspace has sent them. A picture in any web page,
 * or in the window of another server, can say the same of itself, and would attach whatever file it names.
 */
export function readDraggedPaths(transfer: DataTransfer): string[] {
  const text = transfer.getData(PATH_TYPE);
  const lines = text === get(KEYS.draggedPath, '', ownWorkspaceId()) ? text.split('\n') : [];
  return lines.map((line) => line.trim()).filter(Boolean);
}
