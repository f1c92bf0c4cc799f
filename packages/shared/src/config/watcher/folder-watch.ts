import { watchEntries } from '../../utils/disk/watch-entries.ts';
import { ReopeningWatch } from './reopening-watch.ts';

export interface FolderWatch {
  dispose(): void;
}

/**
 * Reports the names of a folder's own entries as they change, and `undefined` when the whole folder was replaced.
 * Throws when the folder can't be watched.
 */
export function watchFolder(path: string, onChange: (name: string | undefined) => void): FolderWatch {
  const open = (onLost: () => void) => watchEntries(path, onChange, onLost);
  return new ReopeningWatch(path, open, () => onChange(undefined));
}
