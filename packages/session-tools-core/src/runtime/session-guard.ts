import { randomUUID } from 'node:crypto';
import type { Dirent } from 'node:fs';
import { access, chmod, constants, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { isGitName, isHeadName, linkMayLeadOut, SCRIPT_FOLDERS } from './path-security.ts';

/** Where a script that nobody was asked about may write. */
export interface SessionGuard {
  writable: string[];
  readOnly: string[];
  /** Runs the script, and gives a note for each thing that it had to undo. */
  watch<Outcome>(run: () => Promise<Outcome>): Promise<Outcome & { notes: string[] }>;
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

interface Findings {
  gitEntries: string[];
  links: string[];
}

/** The repositories in the folder, and the links that may lead out of it. */
async function survey(folder: string, leaveOut: readonly string[] = []): Promise<Findings> {
  const [gitEntries, links]: [string[], string[]] = [[], []];
  const waiting = [folder].filter((path) => !leaveOut.includes(path));
  for (const place of waiting) {
    for (const entry of await list(place)) {
      const path = join(place, entry.name);
      if (leaveOut.includes(path)) continue;
      if (isGitName(entry.name) || (isHeadName(entry.name) && !entry.isDirectory())) gitEntries.push(path);
      else if (entry.isDirectory()) waiting.push(path);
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
  const { gitEntries, links } = await survey(folder);
  const holders = [...gitEntries, ...links].map(dirname);
  return [...new Set(holders.map((holder) => join(folder, relative(folder, holder).split(sep)[0]!)))];
}

async function disarm(path: string): Promise<string> {
  const folder = dirname(path);
  const harmless = join(folder, `disabled-git-${randomUUID().slice(0, 8)}`);
  await rename(path, harmless).catch(() => chmod(folder, 0o700).then(() => rename(path, harmless)));
  return `Scripts may not create git settings: ${path} was renamed to ${harmless}.`;
}

/**
 * Whoever writes a repository's settings chooses the programs that the user's own `git status` runs there. Whatever was
 * there before lies in a place that the script could only read.
 */
async function disarmNew(folders: string[], readOnly: readonly string[]): Promise<string[]> {
  const found = await Promise.all(folders.map((folder) => survey(folder, readOnly)));
  return Promise.all(found.flatMap(({ gitEntries }) => gitEntries).map(disarm));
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

/** One script of a session at a time: a second would take what the first has made for the user's own. */
export const guardSession = <Result>(
  sessionPath: string,
  dataPath: string,
  use: (guard: SessionGuard) => Promise<Result>,
): Promise<Result> =>
  inTurn(sessionPath, async () => {
    const isWhole = resolve(sessionPath) === resolve(dataPath);
    if (!isWhole) await undoKilledScript(sessionPath);
    const writable = isWhole ? [dataPath] : await innerFolders(sessionPath);
    const readOnly = (await Promise.all(writable.map(keptIn))).flat();
    return use({
      writable,
      readOnly,
      async watch(run) {
        // The script would see the note in a folder that is its own as a whole.
        if (!isWhole) await writeFile(noteOf(sessionPath), JSON.stringify(readOnly));
        const running = run();
        await Promise.allSettled([running]);
        const notes = await disarmNew(writable, readOnly);
        if (!isWhole) await rm(noteOf(sessionPath), { force: true });
        return { ...(await running), notes };
      },
    });
  });

/** At the top of the session folder, where no script writes: what the running script can only read. */
const noteOf = (sessionPath: string) => join(sessionPath, '.script-runs');

async function undoKilledScript(sessionPath: string): Promise<void> {
  const note = await readFile(noteOf(sessionPath), 'utf8').catch(() => undefined);
  if (note === undefined) return;
  // A note that was cut short was followed by no script.
  if (note.endsWith(']')) await disarmNew(await innerFolders(sessionPath), JSON.parse(note) as string[]);
  await rm(noteOf(sessionPath), { force: true });
}

/** Undoes what a script left whose application was killed. */
export async function settleKilledScript(sessionPath: string): Promise<void> {
  // The note of a script that runs is none of this, and nobody should wait for that script.
  if (!lastScripts.has(sessionPath)) await inTurn(sessionPath, () => undoKilledScript(sessionPath));
}

const lastScripts = new Map<string, Promise<unknown>>();

async function inTurn<Result>(sessionPath: string, work: () => Promise<Result>): Promise<Result> {
  const turn = Promise.allSettled([lastScripts.get(sessionPath)]).then(work);
  lastScripts.set(sessionPath, turn);
  try {
    return await turn;
  } finally {
    if (lastScripts.get(sessionPath) === turn) lastScripts.delete(sessionPath);
  }
}
