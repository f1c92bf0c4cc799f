import { appendFileSync, mkdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { debug } from '../utils/debug.ts';
import { readTextFile } from '../utils/disk/files.ts';

/** A work tree or submodule has a file in place of the folder, and a work tree shares the list of its main one. */
function findSharedGitFolder(top: string): string | undefined {
  const git = join(top, '.git');
  const stats = statSync(git, { throwIfNoEntry: false });
  if (!stats) return undefined;
  if (stats.isDirectory()) return git;
  const named = /^gitdir: (.+)/.exec(readFileSync(git, 'utf8'))?.[1];
  if (!named) return undefined;
  const folder = resolve(top, named);
  return resolve(folder, readTextFile(join(folder, 'commondir'))?.trim() ?? '');
}

/**
 * Keeps files of a workspace out of its project's repository. They come back by themselves when they are gone, so a
 * branch or stash that has taken them along could not be restored any more. Who wants them there adds them with -f.
 */
export function excludeFromGit(rootPath: string, files: readonly string[]): void {
  try {
    const root = realpathSync(rootPath);
    for (let top = root; ; top = dirname(top)) {
      const folder = findSharedGitFolder(top);
      if (folder) return addLines(join(folder, 'info', 'exclude'), relative(top, root), files);
      if (top === dirname(top)) return;
    }
  } catch (error) {
    debug('[excludeFromGit] The list could not be changed:', error);
  }
}

function addLines(list: string, prefix: string, files: readonly string[]): void {
  const folder = prefix
    .split(sep)
    .map((name) => name && `/${name.replace(/[\\*?[]/g, '\\$&')}`)
    .join('');
  const before = readTextFile(list) ?? '';
  const known = new Set(before.split(/\r?\n/));
  const lines = files.map((name) => `${folder}/${name}`).filter((line) => !known.has(line));
  if (lines.length === 0) return;
  mkdirSync(dirname(list), { recursive: true });
  appendFileSync(list, `${before && !before.endsWith('\n') ? '\n' : ''}${lines.join('\n')}\n`);
}
