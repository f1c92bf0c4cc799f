import { existsSync, watch, type WatchEventType } from 'node:fs';
import { basename, join } from 'node:path';

/**
 * Reports the names of a folder's own entries as they change. A watch hangs on the folder that was there when it began:
 * `onEnd` says that it may be gone, moved or replaced, so whoever still wants it has to look and begin anew. Throws
 * when the folder can't be watched.
 */
export function watchEntries(
  folder: string,
  onChange: (name: string, event: WatchEventType) => void,
  onEnd: () => void,
): () => void {
  const watcher = watch(folder, { persistent: false }, (event, name) => {
    if (!name) return;
    // The folder's own end is reported under its own name, just as that of an entry which bears the same.
    if (event === 'rename' && name === basename(folder) && !existsSync(join(folder, name))) onEnd();
    else onChange(name, event);
  });
  watcher.on('error', onEnd);
  return () => watcher.close();
}
