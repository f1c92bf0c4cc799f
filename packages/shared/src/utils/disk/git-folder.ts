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

/**
 * Whether a user's file that is missing may be written anew unasked. In a repository it can be in a stash or on another
 * branch, and git refuses to bring it back over ours.
 */
export const mayRestoreFiles = (folder: string): boolean => !existsSync(folder) || !findGitFolder(folder);

/** In a linked worktree and in a submodule, a file names the folder. */
function gitFolderOf(path: string): string | undefined {
  const stats = statSync(path, { throwIfNoEntry: false });
  if (!stats?.isFile()) return stats && path;
  const named = /^gitdir: (.+)/.exec(readFileSync(path, 'utf8'))?.[1];
  return named && resolve(dirname(path), named.trim());
}
