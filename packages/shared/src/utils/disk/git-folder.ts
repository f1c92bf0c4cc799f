import { existsSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';

/** What git keeps of the checkout in which a folder lies. */
export function findGitFolder(folder: string): string | undefined {
  for (let top = realpathSync(folder); ; top = dirname(top)) {
    const found = gitFolderOf(join(top, '.git'));
    // Without this file git looks further up as well.
    if (found && existsSync(join(found, 'HEAD'))) return found;
    if (dirname(top) === top) return undefined;
  }
}

/** In a linked worktree and in a submodule, a file names the folder. */
function gitFolderOf(path: string): string | undefined {
  const stats = statSync(path, { throwIfNoEntry: false });
  if (!stats?.isFile()) return stats && path;
  const named = /^gitdir: (.+)/.exec(readFileSync(path, 'utf8'))?.[1];
  return named && resolve(dirname(path), named.trim());
}
