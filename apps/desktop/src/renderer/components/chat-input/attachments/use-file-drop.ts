/*
 * Turns drag events into a call with either files or paths, and tells whether a drag that would be
 * accepted is over the element that carries the handlers.
 */
import { useState, type DragEvent } from 'react';
import { bringsPath, readDraggedPaths } from '../../../lib/dragged-path.ts';

export function useFileDrop(
  isAccepting: boolean,
  onFiles: (files: File[]) => void,
  onPaths: (paths: string[]) => void,
) {
  const [isDragOver, setDragOver] = useState(false);
  const accepts = ({ dataTransfer }: DragEvent) =>
    isAccepting && (dataTransfer.types.includes('Files') || bringsPath(dataTransfer));
  const dropHandlers = {
    onDragOver(event: DragEvent) {
      if (!accepts(event)) return;
      event.preventDefault();
      setDragOver(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      // Moving onto a child is no leaving, so the highlight does not flicker.
      if (!currentTarget.contains(relatedTarget as Node | null)) setDragOver(false);
    },
    onDrop(event: DragEvent) {
      // Comes before the check, so that the highlight also goes when the drop is turned down.
      setDragOver(false);
      if (!accepts(event)) return;
      event.preventDefault();
      const { dataTransfer } = event;
      if (dataTransfer.files.length > 0) return onFiles([...dataTransfer.files]);
      onPaths(readDraggedPaths(dataTransfer));
    },
  };
  return { isDragOver, dropHandlers };
}
