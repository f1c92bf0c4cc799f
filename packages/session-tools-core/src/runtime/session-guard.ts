import { randomUUID } from 'node:crypto';
import type { Dirent } from 'node:fs';
import { access, chmod, constants, lstat, readdir, rename } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { pauseGit, readGitPause, resumeGit } from './git-pause.ts';
import { isGitName, isHeadName, linkMayLeadOut, SCRIPT_FOLDERS } from './path-security.ts';

export interface SessionGuard {
  writable: string[];
  readOnly: string[];
  /** Runs the script, and gives a note for each thing that it had to undo. */
  watch<Outcome>(run: () => Promise<Outcome>): Promise<Outcome & { notes: string[] }>;
}

interface GitEntry {
  path: string;
  inode: bigint;
}

/** A script can close a folder to hide a repository from us. One that stays closed must not end the search. */
async function list(folder: string): Promise<Dirent[]> {
  try {
    await access(folder, constants.R_OK | constants.X_OK).catch(() => chmod(folder, 0o700));
    return await readdir(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

/** The repositories in the folders, and the links that may lead out of them. */
async function survey(folders: string[]): Promise<{ gitEntries: GitEntry[]; links: string[] }> {
  const gitEntries: GitEntry[] = [];
  const links: string[] = [];
  const waiting = [...folders];
  for (const folder of waiting) {
    for (const entry of await list(folder)) {
      const path = join(folder, entry.name);
      if (isGitName(entry.name) || (isHeadName(entry.name) && !entry.isDirectory())) {
        const status = await lstat(path, { bigint: true }).catch(() => undefined);
        if (status) gitEntries.push({ path, inode: status.ino });
      } else if (entry.isDirectory()) waiting.push(path);
      else if (entry.isSymbolicLink() && linkMayLeadOut(path)) links.push(path);
    }
  }
  return { gitEntries, links };
}

/**
 * A repository's settings may name a program in its work tree, and a link could be moved to where a write was found
 * harmless a moment ago. Either keeps the whole entry of `folder` in which it lies: a deeper one could be moved away
 * with its parent. One that lies at the top keeps all of `folder`.
 */
async function keptIn(folder: string): Promise<string[]> {
  const { gitEntries, links } = await survey([folder]);
  const holders = [...gitEntries.map(({ path }) => path), ...links].map(dirname);
  return [...new Set(holders.map((holder) => join(folder, relative(folder, holder).split(sep)[0]!)))];
}

const keptInAll = async (folders: string[]) => (await Promise.all(folders.map(keptIn))).flat();

async function disarm(path: string): Promise<string> {
  const folder = dirname(path);
  const harmless = join(folder, `disabled-git-${randomUUID().slice(0, 8)}`);
  await rename(path, harmless).catch(() => chmod(folder, 0o700).then(() => rename(path, harmless)));
  return `Scripts may not create git settings: ${path} was renamed to ${harmless}.`;
}

async function disarmNew(folders: string[], known: readonly bigint[]): Promise<string[]> {
  const made = (await survey(folders)).gitEntries.filter(({ inode }) => !known.includes(inode));
  return Promise.all(made.map(({ path }) => disarm(path)));
}

/**
 * The top of a session folder holds the transcript with the permission mode, and the folders that Explore may write
 * to, which a script could swap for links. So only what lies inside those folders is the script's.
 */
async function innerFolders(sessionPath: string): Promise<string[]> {
  const entries = await readdir(sessionPath, { withFileTypes: true });
  const folders = entries.filter((entry) => entry.isDirectory() && SCRIPT_FOLDERS.has(entry.name));
  return folders.map(({ name }) => join(sessionPath, name));
}

/**
 * Where a script that nobody was asked about may write. Never in ".git": whoever writes a repository's settings chooses
 * the programs that a later `git status` runs outside the sandbox.
 */
export async function guardSession(sessionPath: string, dataPath: string): Promise<SessionGuard> {
  const isWhole = resolve(sessionPath) === resolve(dataPath);
  if (!isWhole) await settleKilledScript(sessionPath);
  const writable = isWhole ? [dataPath] : await innerFolders(sessionPath);
  const readOnly = await keptInAll(writable);
  return {
    writable,
    readOnly,
    watch: (run) =>
      inTurn(sessionPath, async () => {
        // The script before this one was still running at the first look, and could hide a folder from it.
        const missed = (await keptInAll(writable)).find((path) => !readOnly.includes(path));
        if (missed) throw new Error(`${missed} changed while the script waited. Run it again.`);
        return watch(sessionPath, writable, run);
      }),
  };
}

async function watch<Outcome>(sessionPath: string, writable: string[], run: () => Promise<Outcome>) {
  const known = (await survey(writable)).gitEntries.map(({ inode }) => inode);
  // A folder that is the script's as a whole belongs to no agent, and the script would see the marker.
  const hasAgent = !writable.some((folder) => resolve(folder) === resolve(sessionPath));
  if (hasAgent) await pauseGit(sessionPath, known);
  const running = run();
  await Promise.allSettled([running]);
  const notes = await disarmNew(writable, known);
  if (hasAgent) await resumeGit(sessionPath);
  return { ...(await running), notes };
}

/** Undoes what a script left whose application was killed, and lets git run again. */
export async function settleKilledScript(sessionPath: string): Promise<void> {
  // The marker of a script that runs is none of this, and nobody should wait for that script.
  if (lastScripts.has(sessionPath)) return;
  await inTurn(sessionPath, async () => {
    const pause = await readGitPause(sessionPath);
    if (!pause) return;
    if (pause.known) await disarmNew(await innerFolders(sessionPath), pause.known);
    await resumeGit(sessionPath);
  });
}

const lastScripts = new Map<string, Promise<unknown>>();

/** One script of a session at a time: a second would take what the first has made for the user's own. */
async function inTurn<Result>(sessionPath: string, work: () => Promise<Result>): Promise<Result> {
  const turn = Promise.allSettled([lastScripts.get(sessionPath)]).then(work);
  lastScripts.set(sessionPath, turn);
  try {
    return await turn;
  } finally {
    if (lastScripts.get(sessionPath) === turn) lastScripts.delete(sessionPath);
  }
}
