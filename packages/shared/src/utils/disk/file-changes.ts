export interface FileChangeListener {
  /** Also for a file that is new. */
  onSaved(path: string): void;
  /** A file, or a folder with all in it. */
  onRemoved(path: string): void;
}

const listeners = new Set<FileChangeListener>();

/** Tells what this process itself saves and removes of the user's. Answers the function that ends it. */
export function followFileChanges(listener: FileChangeListener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function noteSavedFile(path: string): void {
  for (const listener of listeners) listener.onSaved(path);
}

export function noteRemoved(path: string): void {
  for (const listener of listeners) listener.onRemoved(path);
}
