import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { SCRIPT_FOLDERS } from './path-security.ts';

/** At the top of the session folder, where no script writes. */
const markerOf = (sessionPath: string) => join(sessionPath, '.git-waits-for-script');

/** Names the markers of all sessions, in whatever workspace. */
export const markerList = () =>
  join(process.env.VELTO_CONFIG_DIR || join(homedir(), '.velto'), 'git-waits-for-scripts');

/**
 * A repository that a script makes is undone only when the script has ended, and a `git status` sent to the background
 * before could meet it. With these settings git reads the markers: it passes over a missing one, and refuses to run with
 * one that `pauseGit` wrote. The script's own chat waits everywhere, since a ".git" file can lead to a repository
 * elsewhere; the others wait only in the folders that scripts write to.
 */
export const gitPauseSettings = (sessionPath: string): [key: string, value: string][] => [
  ['include.path', markerOf(sessionPath)],
  ...[...SCRIPT_FOLDERS].map((name): [string, string] => [
    `includeIf.gitdir/i:**/sessions/*/${name}/.path`,
    markerList(),
  ]),
];

/** Without a pause between reading and writing, and never half written: git may read it at any moment. */
function listMarker(marker: string): void {
  const list = markerList();
  const lines = existsSync(list) ? readFileSync(list, 'utf8').matchAll(/^path = (".*")$/gm) : [];
  const standing = [...lines].map(([, path]) => JSON.parse(path!) as string).filter((path) => existsSync(path));
  const entries = [...new Set([...standing, marker])].map((path) => `path = ${JSON.stringify(path)}\n`);
  mkdirSync(dirname(list), { recursive: true });
  writeFileSync(`${list}.new`, `[include]\n${entries.join('')}`);
  renameSync(`${list}.new`, list);
}

/** Notes the inodes of the repositories that were there before, for whoever has to clear up after a kill. */
export async function pauseGit(sessionPath: string, known: readonly bigint[]): Promise<void> {
  await writeFile(markerOf(sessionPath), `[Git waits while a script runs.\nknown: ${known.join(' ')}\n`);
  listMarker(markerOf(sessionPath));
}

/** Undefined where git is not paused. A marker that was cut short was followed by no script, and has no `known`. */
export async function readGitPause(sessionPath: string): Promise<{ known?: bigint[] } | undefined> {
  const text = await readFile(markerOf(sessionPath), 'utf8').catch(() => undefined);
  if (text === undefined) return undefined;
  return { known: /^known: ([\d ]*)\n/m.exec(text)?.[1]?.split(' ').filter(Boolean).map(BigInt) };
}

export const resumeGit = (sessionPath: string) => rm(markerOf(sessionPath), { force: true });
