import { existsSync, linkSync, lstatSync, mkdirSync, rmSync, utimesSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readEntries } from '../../utils/disk/entries.ts';
import { TEMPORARY_FILE_PATTERN } from '../../utils/disk/files.ts';
import { namesIn } from '../../utils/disk/names-in.ts';

/** What a save leaves in a moment. */
const isPassing = (name: string) => TEMPORARY_FILE_PATTERN.test(name) || /\.tmp$|^\.session\.lock/.test(name);

/** With whole numbers: those of two files can differ in their last digits only. */
const look = (path: string) => lstatSync(path, { bigint: true, throwIfNoEntry: false });

/** Throws where something bears the name, where the drive has no second names, and between two drives. */
export function linkNew(from: string, to: string): void {
  mkdirSync(dirname(to), { recursive: true });
  linkSync(from, to);
}

/** Where another file bears the name, it loses it. False when that fails; the system refuses files of other users. */
export function canLink(from: string, to: string): boolean {
  const [file, known] = [look(from), look(to)];
  if (!file?.isFile() || file.ino === known?.ino) return true;
  try {
    if (known) rmSync(to, { recursive: true });
    linkNew(from, to);
    return true;
  } catch {
    return false;
  }
}

/** A folder bears the time of the one that it follows, which changes with each file that comes, goes or is replaced. */
export const isInStep = (from: string, to: string): boolean => {
  const [now, known] = [look(from), look(to)];
  return now !== undefined && now.isDirectory() && now.mtimeMs === known?.mtimeMs;
};

/**
 * Gives each file below a folder a second name below another one, and takes away those of files that have gone, unless
 * others may just be deleting them. Paths are asked for as they are inside the folder. Folders without any files get none.
 */
export function* linkBelow(
  from: string,
  to: string,
  mayForget: boolean,
  isWanted: (path: string) => boolean,
  inside = '',
): Generator<void> {
  const now = look(from);
  if (!now?.isDirectory()) return void canLink(from, to);
  const isSame = isInStep(from, to);
  const all = readEntries(from).filter(({ name }) => !isPassing(name));
  const entries = all.filter(({ name }) => isWanted(inside + name));
  // The others can become wanted without a change to the folder.
  let isWhole = entries.length === all.length;
  for (const entry of entries) {
    yield;
    const [path, second] = [join(from, entry.name), join(to, entry.name)];
    if (entry.isDirectory()) yield* linkBelow(path, second, mayForget, isWanted, `${inside}${entry.name}/`);
    else if (!isSame) isWhole = canLink(path, second) && isWhole;
  }
  if (isSame) return;
  const names = new Set(entries.map(({ name }) => name));
  const gone = namesIn(to).filter((name) => !names.has(name));
  if (mayForget) for (const name of gone) rmSync(join(to, name), { recursive: true, force: true });
  // The half keeps it from being rounded down to the millisecond before.
  const time = (Number(now.mtimeMs) + 0.5) / 1000;
  if (isWhole && (mayForget || gone.length === 0) && existsSync(to)) utimesSync(to, time, time);
}

/** The paths of all files below a folder. */
export function* filesBelow(folder: string, inside = ''): Generator<string> {
  for (const entry of readEntries(join(folder, inside))) {
    const path = inside ? `${inside}/${entry.name}` : entry.name;
    if (entry.isDirectory()) yield* filesBelow(folder, path);
    else yield path;
  }
}
