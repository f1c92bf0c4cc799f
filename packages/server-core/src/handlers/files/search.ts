/*
 * Searches a folder tree by name, level by level, for clients that may send a new query before the
 * last one is answered. Each run leaves a token under its client, and findByName asks between
 * rounds whether that token is still the latest and time remains. The results found by then are
 * sorted and returned; an error gives an empty list.
 */
import type { Dirent } from 'node:fs';
import { join } from 'node:path';
import type { FileSearchResult } from '@velto/shared/protocol/host';
import { listEntries } from '@velto/shared/utils/disk/entries';
import { toSearched } from '@velto/shared/utils/searched-text';
import type { Logger } from '../../platform/types.ts';

const MAX_RESULTS = 50;
const TIME_LIMIT_MS = 5000;
/** Few, so that a search ends soon when it should, and saving a session does not wait behind it for the disk. */
const FOLDERS_AT_ONCE = 32;
const SKIP_DIRS = new Set(
  [
    'node_modules .git .svn .hg dist build .next .nuxt .cache __pycache__ vendor .idea .vscode coverage',
    '.nyc_output .turbo out',
  ]
    .join(' ')
    .split(' '),
);

/**
 * Goes by name alone, so a plain file called "out" is left out as well.
 */
const isSkipped = ({ name }: Dirent) => name.startsWith('.') || SKIP_DIRS.has(name);

/** Finds files and folders by name, the nearest first. A search that is ended early answers with what it has. */
export class FileSearches {
  readonly #logger: Logger;
  readonly #timeLimitMs: number;
  /** By client: each key that the user types starts a search, and only the last is wanted. */
  readonly #latest = new Map<string, symbol>();

  constructor(logger: Logger, timeLimitMs = TIME_LIMIT_MS) {
    this.#logger = logger;
    this.#timeLimitMs = timeLimitMs;
  }

  async run(clientId: string, basePath: string, query: string): Promise<FileSearchResult[]> {
    this.#logger.info('[FS_SEARCH] called:', basePath, query);
    // A fresh symbol differs from every other, so even the same query sent twice counts as two
    // searches.
    const search = Symbol();
    this.#latest.set(clientId, search);
    const isLatest = () => this.#latest.get(clientId) === search;
    const deadline = performance.now() + this.#timeLimitMs;
    try {
      const results = await findByName(basePath, toSearched(query), () => isLatest() && performance.now() < deadline);
      const kind = ({ type }: FileSearchResult) => (type === 'directory' ? 0 : 1);
      // Folders come first, then shorter names. The sort is stable, so equals keep the
      // nearest-first order in which they were found.
      results.sort((a, b) => kind(a) - kind(b) || a.name.length - b.name.length);
      this.#logger.info('[FS_SEARCH] returning', results.length, 'results');
      return results;
    } catch (error) {
      this.#logger.error('[FS_SEARCH] error:', error);
      return [];
    } finally {
      // A replaced search must leave the entry alone: deleting it would make the newer search
      // believe it had been replaced, too.
      if (isLatest()) this.#latest.delete(clientId);
    }
  }
}

async function findByName(basePath: string, wanted: string, goesOn: () => boolean): Promise<FileSearchResult[]> {
  const results: FileSearchResult[] = [];
  // The empty string stands for basePath itself. Taking from the front and adding at the end makes
  // the walk go breadth first.
  const waiting = [''];
  do {
    const listings = await Promise.all(
      waiting.splice(0, FOLDERS_AT_ONCE).map(async (folder) => ({
        folder,
        entries: await listEntries(join(basePath, folder)).catch(() => []),
      })),
    );
    for (const { folder, entries } of listings) {
      for (const entry of entries) {
        if (results.length >= MAX_RESULTS) return results;
        if (isSkipped(entry)) continue;
        const relativePath = folder ? `${folder}/${entry.name}` : entry.name;
        // Queued before the name is compared, since a folder that does not match may hold
        // something that does.
        if (entry.isDirectory()) waiting.push(relativePath);
        // Compares the whole relative path, so "src/ut" can match, and so does everything below a
        // matching folder.
        if (!toSearched(relativePath).includes(wanted)) continue;
        const type = entry.isDirectory() ? 'directory' : 'file';
        results.push({ name: entry.name, path: join(basePath, relativePath), type, relativePath });
      }
    }
  } while (waiting.length > 0 && results.length < MAX_RESULTS && goesOn());
  return results;
}
