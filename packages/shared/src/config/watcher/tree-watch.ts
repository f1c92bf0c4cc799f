import { type Dirent, existsSync, readdirSync, statSync, watch } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { debug } from '../../utils/debug.ts';
import { watchEntries } from '../../utils/disk/watch-entries.ts';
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
  readonly #closers = new Map<string, () => void>();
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
    for (const close of this.#closers.values()) close();
    this.#closers.clear();
  }

  #add(folder: string): void {
    try {
      this.#watch(folder);
      // Nothing below the folder of a session or a flow is watched, and looking into thousands of them would hold up
      // the start.
      if (!/^(?:sessions|flows)\//.test(folder)) this.#addBelow(folder);
    } catch (error) {
      debug('[ConfigWatcher] Error watching workspace directory:', error);
    }
  }

  #watch(folder: string): void {
    const prefix = folder && `${folder}/`;
    const close = watchEntries(
      join(this.#root, folder),
      (name, event) => this.#changed(prefix + name, event),
      () => (folder ? this.#changed(folder, 'rename') : this.#onLost()),
    );
    this.#closers.set(folder, close);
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

  #remove(folder: string): void {
    if (!this.#closers.has(folder)) return;
    for (const [path, close] of this.#closers) {
      if (path !== folder && !path.startsWith(`${folder}/`)) continue;
      close();
      this.#closers.delete(path);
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
  return attempt(() => statSync(path).isDirectory(), false);
}
