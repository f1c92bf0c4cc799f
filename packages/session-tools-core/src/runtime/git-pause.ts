import { readFile, rm, writeFile } from 'node:fs/promises';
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

/** Notes the inodes of the repositories that were there before, for whoever has to clear up after a kill. */
export const pauseGit = (sessionPath: string, known: readonly bigint[]) =>
  writeFile(markerOf(sessionPath), `[Git waits while a script runs.\nknown: ${known.join(' ')}\n`);

/** Undefined where git is not paused. A marker that was cut short was followed by no script, and has no `known`. */
export async function readGitPause(sessionPath: string): Promise<{ known?: bigint[] } | undefined> {
  const text = await readFile(markerOf(sessionPath), 'utf8').catch(() => undefined);
  if (text === undefined) return undefined;
  return { known: /^known: ([\d ]*)\n/m.exec(text)?.[1]?.split(' ').filter(Boolean).map(BigInt) };
}

export const resumeGit = (sessionPath: string) => rm(markerOf(sessionPath), { force: true });
