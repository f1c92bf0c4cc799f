/*
 * Lists the subfolders of one folder on the server, along with the parent and breadcrumbs needed
 * to move around. The given text has its home shorthand expanded and its format checked before it
 * is resolved, and the entries are then filtered, sorted and cut to a limit.
 */
import type { Dirent } from 'node:fs';
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import type { DirectoryListingResult } from '@velto/shared/protocol/host';
import { listEntries } from '@velto/shared/utils/disk/entries';
import { EngineError } from '@velto/shared/i18n/say';
import { validatePathFormat } from '../../domain/path-validation.ts';

const MAX_ENTRIES = 500;

const byName = new Intl.Collator(undefined, { sensitivity: 'base' });

function breadcrumbsOf(path: string): DirectoryListingResult['breadcrumbs'] {
  // The root has an empty basename, so its path serves as its name. The root is also its own
  // dirname, which ends the recursion: /srv/data gives "/", "srv", "data".
  const crumb = { name: basename(path) || path, path };
  const parent = dirname(path);
  return parent === path ? [crumb] : [...breadcrumbsOf(parent), crumb];
}

const mayLeadToFolder = (entry: Dirent) => entry.isDirectory() || entry.isSymbolicLink();

async function leadsToFolder(entry: Dirent, path: string): Promise<boolean> {
  if (entry.isDirectory()) return true;
  // Follows the link to its target; a broken link fails here and counts as no folder.
  return stat(path).then(
    (target) => target.isDirectory(),
    () => false,
  );
}

/** The folders inside a folder of the server, for a picker. */
export async function listDirectory(given: string): Promise<DirectoryListingResult> {
  const text = String(given ?? '').trim();
  // Only the bare tilde and "~/" are expanded; a name such as "~other" stays as typed.
  const path = text === '~' || text.startsWith('~/') ? join(homedir(), text.slice(1)) : text;
  const check = validatePathFormat(path);
  if (!check.valid) throw new EngineError(check.reason);
  const currentPath = resolve(path);
  const found = await Promise.all(
    (await listEntries(currentPath)).filter(mayLeadToFolder).map(async (entry) => {
      const entryPath = join(currentPath, entry.name);
      if (!(await leadsToFolder(entry, entryPath))) return [];
      return [{ name: entry.name, path: entryPath, isSymlink: entry.isSymbolicLink() }];
    }),
  );
  const folders = found.flat().toSorted((a, b) => byName.compare(a.name, b.name));
  const parent = dirname(currentPath);
  // Counted before the cut: 620 folders give 500 entries, a total of 620 and truncated set.
  return {
    currentPath,
    parentPath: parent === currentPath ? null : parent,
    breadcrumbs: breadcrumbsOf(currentPath),
    platform: process.platform,
    truncated: folders.length > MAX_ENTRIES,
    totalEntries: folders.length,
    entries: folders.slice(0, MAX_ENTRIES),
  };
}
