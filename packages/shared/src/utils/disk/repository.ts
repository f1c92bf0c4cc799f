import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';

export interface Repository {
  /** The way to the folder from the top of what was checked out. */
  inside: string;
  /** What git keeps of this checkout alone. */
  ownFolder: string;
  /** What all worktrees of the repository share. */
  sharedFolder: string;
}

/** The repository in which a folder lies. */
export function findRepository(folder: string): Repository | undefined {
  const start = realpathSync(folder);
  let top = start;
  for (;;) {
    const ownFolder = gitFolderOf(join(top, '.git'));
    // Without this file git looks further up as well.
    if (ownFolder && existsSync(join(ownFolder, 'HEAD'))) {
      const shared = join(ownFolder, 'commondir');
      const sharedFolder = existsSync(shared) ? resolve(ownFolder, readFileSync(shared, 'utf8').trim()) : ownFolder;
      return { inside: relative(top, start), ownFolder, sharedFolder };
    }
    if (dirname(top) === top) return undefined;
    top = dirname(top);
  }
}

/** In a linked worktree and in a submodule, a file names the folder. */
function gitFolderOf(path: string): string | undefined {
  const stats = statSync(path, { throwIfNoEntry: false });
  if (!stats?.isFile()) return stats && path;
  const named = /^gitdir: (.+)/.exec(readFileSync(path, 'utf8'))?.[1];
  return named && resolve(dirname(path), named.trim());
}
