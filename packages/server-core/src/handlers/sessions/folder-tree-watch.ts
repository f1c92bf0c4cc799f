import { lstatSync, watch, type WatchEventType } from 'node:fs';
import { basename, join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { foldersIn } from '@velto/shared/utils/disk/names-in';
import { watchEntries } from '@velto/shared/utils/disk/watch-entries';
import { createPauses } from '@velto/shared/utils/pauses';

type OnChange = (name: string) => void;

/** Tells of the names that change in a folder and below it. Throws when it can't be watched. */
export function watchFolderTree(folder: string, onChange: OnChange, onError: (error: Error) => void): () => void {
  if (process.platform === 'linux') return new FolderTreeWatch(folder, onChange).close;
  const watcher = watch(folder, { recursive: true }, (_event, name) => onChange(name ?? ''));
  watcher.on('error', onError);
  return () => watcher.close();
}

/**
 * Node's own recursive watch takes each file for itself on Linux, and to forget one it looks at all others. An agent
 * that removes the packages of a project would stop the server for 10 seconds. Here only folders are watched.
 */
class FolderTreeWatch {
  readonly #onChange: OnChange;
  readonly #closers = new Map<string, () => void>();
  readonly #pause = createPauses();
  #isClosed = false;

  constructor(folder: string, onChange: OnChange) {
    this.#onChange = onChange;
    this.#watch(folder);
    void this.#watchBelow(folder);
  }

  readonly close = (): void => {
    this.#isClosed = true;
    for (const close of this.#closers.values()) close();
    this.#closers.clear();
  };

  #watch(folder: string): void {
    const changed = (name: string, event: WatchEventType) => {
      this.#onChange(name);
      if (event === 'rename') void this.#added(join(folder, name));
    };
    const close = watchEntries(folder, changed, () => {
      this.#forget(folder);
      this.#onChange(basename(folder));
      void this.#added(folder);
    });
    this.#forget(folder);
    this.#closers.set(folder, close);
  }

  #forget(folder: string): void {
    this.#closers.get(folder)?.();
    this.#closers.delete(folder);
  }

  async #added(path: string): Promise<void> {
    if (isHidden(path) || !isFolder(path)) return;
    await this.#watchAll(path);
    // What was put there before it was watched.
    if (!this.#isClosed) this.#onChange(basename(path));
  }

  async #watchAll(folder: string): Promise<void> {
    try {
      this.#watch(folder);
    } catch {
      // The folder is gone again, or the system watches no more; the others go on.
      return;
    }
    await this.#watchBelow(folder);
  }

  async #watchBelow(folder: string): Promise<void> {
    for (const name of foldersIn(folder)) {
      if (isHidden(name)) continue;
      await this.#pause();
      if (this.#isClosed) return;
      await this.#watchAll(join(folder, name));
    }
  }
}

function isFolder(path: string): boolean {
  return attempt(() => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() === true, false);
}

/** Hidden folders are shown nowhere, and a repository's has hundreds of others. */
const isHidden = (path: string): boolean => basename(path).startsWith('.');
