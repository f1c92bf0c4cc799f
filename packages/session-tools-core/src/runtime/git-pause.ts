import { rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { realpathIfExists } from './path-security.ts';

/** At the top of the session folder, where no script writes. */
const markerOf = (sessionPath: string) => join(sessionPath, '.git-waits-for-script');

/**
 * A repository that a script makes is undone only when the script has ended, and a `git status` sent to the background
 * before could meet it. With this setting git reads the marker in the repositories of session folders: it passes over
 * a missing one, and refuses to run with the one that `pauseGit` writes.
 */
export function gitPauseSetting(sessionPath: string): [key: string, value: string] {
  const sessions = realpathIfExists(dirname(sessionPath)).replace(/[*?[\\]/g, '\\$&');
  return [`includeIf.gitdir/i:${sessions}/.path`, markerOf(sessionPath)];
}

export const pauseGit = (sessionPath: string) =>
  writeFile(markerOf(sessionPath), '[Git waits while a script runs. If none does, delete this file.\n');

export const resumeGit = (sessionPath: string) => rm(markerOf(sessionPath), { force: true });
