import { type Dirent, existsSync, type FSWatcher, readdirSync, statSync, watch } from 'node:fs';
import { basename, join } from 'node:path';
import { debug } from '../../utils/debug.ts';
import { normalizePath } from '../../utils/paths.ts';
import type { FolderWatch } from './folder-watch.ts';
import { ReopeningWatch } from './reopening-watch.ts';
import { canHoldWatchedFiles, isWatchedPath } from './workspace-files.ts';

/** Gets a path relative to the folder, with "/" between its segments; the empty one when all may have changed. */
type OnChange = (path: string) => void;

/** Watches what configures a workspace, at any depth of its folder. Throws when it can't be watched. */
export function watchTree(root: string, onChange: OnChange, platform = process.platform): FolderWatch {
  const open = platform === 'darwin' || platform === 'win32' ? watchRecursively : watchEachFolder;
  // A build in the folder reports a hundred thousand files, and whoever listens looks at each and remembers it.
  const report = (path: string) => isWatchedPath(path) && onChange(path);
  return new ReopeningWatch(
    root,
    (onLost) => open(root, report, onLost),
    () => onChange(''),
  );
}

function watchRecursively(root: string, onChange: OnChange, onLost: () => void): () => void {
  const watcher = watch(root, { persistent: false, recursive: true }, (_event, path) => {
    if (!existsSync(root)) onLost();
    else if (path) onChange(normalizePath(path));
  });
  watcher.on('error', onLost);
  return () => watcher.close();
}

function watchEachFolder(root: string, onChange: OnChange, onLost: () => void): () => void {
  const tree = new FolderTree(root, onChange, onLost);
  return () => tree.dispose();
}

const FOLDERS_AT_ONCE = 200;
/** Leaves the process to the window that is starting. */
const PAUSE_MS = 50;

/**
 * Linux watches single folders. Only those are taken that can hold something of interest: a workspace may lie in a
 * project with a hundred thousand others, and the system allows a limited number.
 */
class FolderTree {
  readonly #root: string;
  readonly #onChange: OnChange;
  readonly #onLost: () => void;
  readonly #watchers = new Map<string, FSWatcher>();
  #waiting: string[] = [];
  #next: NodeJS.Timeout | undefined;

  constructor(root: string, onChange: OnChange, onLost: () => void) {
    this.#root = root;
    this.#onChange = onChange;
    this.#onLost = onLost;
    this.#watch('');
    this.#addBelow('');
  }

  dispose(): void {
    clearTimeout(this.#next);
    this.#waiting = [];
    for (const watcher of this.#watchers.values()) watcher.close();
    this.#watchers.clear();
  }

  #add(folder: string): void {
    try {
      this.#watch(folder);
      // Nothing below the folder of a session or a flow is watched, and looking into thousands of them would hold up the start.
      if (!/^(?:sessions|flows)\//.test(folder)) this.#addBelow(folder);
    } catch (error) {
      debug('[ConfigWatcher] Error watching workspace directory:', error);
    }
  }

  #watch(folder: string): void {
    const path = join(this.#root, folder);
    const watcher = watch(path, { persistent: false }, (event, name) => {
      if (!name || this.#watchers.get(folder) !== watcher) return;
      // The folder's own end is reported under its own name.
      if (event === 'rename' && name === basename(path) && !existsSync(join(path, name))) this.#end(folder);
      else this.#changed(folder ? `${folder}/${name}` : name, event);
    });
    watcher.on('error', () => this.#end(folder));
    this.#watchers.set(folder, watcher);
  }

  #addBelow(folder: string): void {
    const prefix = folder && `${folder}/`;
    const folders = listFolders(join(this.#root, folder)).map((name) => prefix + name);
    const wanted = folders.filter(canHoldWatchedFiles);
    if (folder !== 'sessions' && folder !== 'flows') return wanted.forEach((path) => this.#add(path));
    // Thousands of them would hold up the start.
    this.#waiting.push(...wanted);
    if (!this.#next) this.#addWaiting();
  }

  #addWaiting(): void {
    for (const folder of this.#waiting.splice(0, FOLDERS_AT_ONCE)) this.#add(folder);
    this.#next = this.#waiting.length > 0 ? setTimeout(() => this.#addWaiting(), PAUSE_MS).unref() : undefined;
  }

  #changed(path: string, event: string): void {
    if (event === 'rename' && canHoldWatchedFiles(path)) {
      this.#remove(path);
      if (isFolder(join(this.#root, path))) this.#add(path);
    }
    this.#onChange(path);
  }

  #end(folder: string): void {
    if (folder) this.#remove(folder);
    else this.#onLost();
  }

  #remove(folder: string): void {
    if (!this.#watchers.has(folder)) return;
    for (const [path, watcher] of this.#watchers) {
      if (path !== folder && !path.startsWith(`${folder}/`)) continue;
      watcher.close();
      this.#watchers.delete(path);
    }
  }
}

function listFolders(path: string): string[] {
  try {
    const entries = readdirSync(path, { withFileTypes: true });
    const isFolderOrLink = (entry: Dirent) =>
      entry.isDirectory() || (entry.isSymbolicLink() && isFolder(join(path, entry.name)));
    return entries.filter(isFolderOrLink).map((entry) => entry.name);
  } catch {
    return [];
  }
}

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}
