import { existsSync, watch } from 'node:fs';
import { basename, join } from 'node:path';
import { ReopeningWatch } from './reopening-watch.ts';

export interface FolderWatch {
  dispose(): void;
}

/**
 * Reports the names of a folder's own entries as they change, and `undefined` when the whole folder was replaced.
 * Throws when the folder can't be watched.
 */
export function watchFolder(path: string, onChange: (name: string | undefined) => void): FolderWatch {
  const open = (onLost: () => void) => {
    const watcher = watch(path, { persistent: false }, (event, name) => {
      if (!name) return;
      // The folder's own end is reported under its own name.
      if (event === 'rename' && name === basename(path) && !existsSync(join(path, name))) onLost();
      else onChange(name);
    });
    watcher.on('error', onLost);
    return () => watcher.close();
  };
  return new ReopeningWatch(path, open, () => onChange(undefined));
}
