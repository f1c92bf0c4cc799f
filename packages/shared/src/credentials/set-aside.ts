/** Copies of a store that could not be opened. One from another machine may still be worth everything to its owner. */
import { copyFileSync, existsSync, readdirSync, renameSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { noteSetAsideFile } from '../utils/disk/json-store.ts';

/** Keeps a copy and has the user told. Named by the file's own time, so that each start finds the same one. */
export function setAside(path: string): void {
  const stat = statSync(path, { bigint: true, throwIfNoEntry: false });
  if (!stat) return;
  const copy = `${path}.unreadable-${stat.mtimeNs}`;
  if (!existsSync(copy)) copyFileSync(path, copy);
  noteSetAsideFile({ path, copy });
}

/** The copies that have not had their second try, the newest first. */
export function listUntriedCopies(path: string): string[] {
  const folder = dirname(path);
  if (!existsSync(folder)) return [];
  const names = readdirSync(folder).filter((name) => name.replace(/\.unreadable-\d+$/, '/') === `${basename(path)}/`);
  return names
    .toSorted()
    .toReversed()
    .map((name) => join(folder, name));
}

/** The copy stays for its owner; trying three keys on it would slow every start. */
export function giveUpCopy(copy: string): void {
  renameSync(copy, `${copy}.kept`);
}
