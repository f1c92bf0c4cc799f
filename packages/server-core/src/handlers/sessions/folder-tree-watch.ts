import { existsSync, lstatSync, readdirSync, watch, type FSWatcher } from 'node:fs';
import { basename, join } from 'node:path';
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
 * Node's own recursive watch takes each file for itself on Linux, and to forget one it looks at all others. An agent that
 * removes the packages of a project would stop the server for 10 seconds. Here only folders are watched.
 */
class FolderTreeWatch {
  readonly #onChange: OnChange;
  readonly #watchers = new Map<string, FSWatcher>();
  readonly #pause = createPauses();
  #isClosed = false;

  constructor(folder: string, onChange: OnChange) {
    this.#onChange = onChange;
    this.#watch(folder);
    void this.#watchBelow(folder);
  }

  readonly close = (): void => {
    this.#isClosed = true;
    for (const watcher of this.#watchers.values()) watcher.close();
    this.#watchers.clear();
  };

  #watch(folder: string): void {
    const watcher = watch(folder, (event, name) => {
      if (this.#watchers.get(folder) !== watcher || !name) return;
      this.#onChange(name);
      if (event !== 'rename') return;
      // The folder's own end is reported under its own name.
      if (name === basename(folder) && !existsSync(folder)) this.#forget(folder);
      else void this.#added(join(folder, name));
    });
    watcher.on('error', () => this.#forget(folder));
    this.#forget(folder);
    this.#watchers.set(folder, watcher);
  }

  #forget(folder: string): void {
    this.#watchers.get(folder)?.close();
    this.#watchers.delete(folder);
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
      // It is gone again, or the system watches no more; the others go on.
      return;
    }
    await this.#watchBelow(folder);
  }

  async #watchBelow(folder: string): Promise<void> {
    for (const path of foldersIn(folder)) {
      await this.#pause();
      if (this.#isClosed) return;
      await this.#watchAll(path);
    }
  }
}

function foldersIn(folder: string): string[] {
  try {
    const folders = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory());
    return folders.map(({ name }) => join(folder, name)).filter((path) => !isHidden(path));
  } catch {
    return [];
  }
}

function isFolder(path: string): boolean {
  try {
    return lstatSync(path).isDirectory();
  } catch {
    return false;
  }
}

/** Hidden folders are shown nowhere, and a repository's has hundreds of others. */
const isHidden = (path: string): boolean => basename(path).startsWith('.');
