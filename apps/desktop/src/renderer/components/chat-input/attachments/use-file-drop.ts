import { useState, type DragEvent } from 'react';

/** Set by the application's own draggable files: absolute paths, one a line. */
export const PATH_DRAG_TYPE = 'application/x-velto-path';

export function useFileDrop(
  isAccepting: boolean,
  onFiles: (files: File[]) => void,
  onPaths: (paths: string[]) => void,
) {
  const [isDragOver, setDragOver] = useState(false);
  const accepts = ({ dataTransfer: { types } }: DragEvent) =>
    isAccepting && (types.includes('Files') || types.includes(PATH_DRAG_TYPE));
  const dropHandlers = {
    onDragOver(event: DragEvent) {
      if (!accepts(event)) return;
      event.preventDefault();
      setDragOver(true);
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!currentTarget.contains(relatedTarget as Node | null)) setDragOver(false);
    },
    onDrop(event: DragEvent) {
      setDragOver(false);
      if (!accepts(event)) return;
      event.preventDefault();
      const { dataTransfer } = event;
      if (dataTransfer.files.length > 0) return onFiles([...dataTransfer.files]);
      const lines = dataTransfer.getData(PATH_DRAG_TYPE).split('\n');
      onPaths(lines.map((line) => line.trim()).filter(Boolean));
    },
  };
  return { isDragOver, dropHandlers };
}
