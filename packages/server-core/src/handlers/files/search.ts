import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { FileSearchResult } from '@velto/shared/protocol/host';
import type { Logger } from '../../platform/types.ts';

const MAX_RESULTS = 50;
const SKIP_DIRS = new Set(
  [
    'node_modules .git .svn .hg dist build .next .nuxt .cache __pycache__ vendor .idea .vscode coverage',
    '.nyc_output .turbo out',
  ]
    .join(' ')
    .split(' '),
);

const isSkipped = ({ name }: Dirent) => name.startsWith('.') || SKIP_DIRS.has(name);

/** Finds files and folders by name, the nearest first; the cap bounds the work, not the depth. */
export async function searchFiles(basePath: string, query: string, logger: Logger): Promise<FileSearchResult[]> {
  logger.info('[FS_SEARCH] called:', basePath, query);
  try {
    const results = await findByName(basePath, query.toLowerCase());
    const kind = ({ type }: FileSearchResult) => (type === 'directory' ? 0 : 1);
    results.sort((a, b) => kind(a) - kind(b) || a.name.length - b.name.length);
    logger.info('[FS_SEARCH] returning', results.length, 'results');
    return results;
  } catch (error) {
    logger.error('[FS_SEARCH] error:', error);
    return [];
  }
}

async function findByName(basePath: string, wanted: string): Promise<FileSearchResult[]> {
  const results: FileSearchResult[] = [];
  let level = [''];
  while (level.length && results.length < MAX_RESULTS) {
    const listings = await Promise.all(
      level.map(async (folder) => ({
        folder,
        entries: await readdir(join(basePath, folder), { withFileTypes: true }).catch(() => []),
      })),
    );
    level = [];
    for (const { folder, entries } of listings) {
      for (const entry of entries) {
        if (results.length >= MAX_RESULTS) return results;
        if (isSkipped(entry)) continue;
        const relativePath = folder ? `${folder}/${entry.name}` : entry.name;
        if (entry.isDirectory()) level.push(relativePath);
        if (!relativePath.toLowerCase().includes(wanted)) continue;
        const type = entry.isDirectory() ? 'directory' : 'file';
        results.push({ name: entry.name, path: join(basePath, relativePath), type, relativePath });
      }
    }
  }
  return results;
}
