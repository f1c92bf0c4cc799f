import { statSync, type Dirent } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { debug } from '../utils/debug.ts';
import { listEntries, readEntries } from '../utils/disk/entries.ts';

export const MAX_CONTEXT_FILES = 30;
export const CONTEXT_FILE_CACHE_TTL = 5 * 60_000;

export const EXCLUDED_DIRECTORIES: readonly string[] = [
  'node_modules',
  '.git',
  'dist',
  'build',
  '.next',
  'coverage',
  'vendor',
  '.cache',
  '.turbo',
  'out',
  '.output',
];

/** With the home folder as working directory a whole search would hold up every window for minutes. */
const MAX_ENTRIES = 20_000;
const FOLDERS_AT_ONCE = 32;

const CONTEXT_FILE = /^(?:agents|claude)\.md$/i;
const excluded = new Set(EXCLUDED_DIRECTORIES);

/** By the directory as it was given. */
const contextFileCache = new Map<string, { files: string[]; ts: number }>();
const running = new Map<string, Promise<void>>();

export function invalidateContextFileCache(directory: string): void {
  contextFileCache.delete(directory);
}

function freshFiles(directory: string): string[] | undefined {
  const cached = contextFileCache.get(directory);
  return cached && Date.now() - cached.ts < CONTEXT_FILE_CACHE_TTL ? cached.files : undefined;
}

/** The project's own instruction files, those near the top first. */
export function findAllProjectContextFiles(directory: string): string[] {
  const cached = freshFiles(directory);
  if (cached) {
    debug(`[findAllProjectContextFiles] Cache hit for ${directory} (${cached.length} files)`);
    return cached;
  }
  try {
    const search = searchIn(directory);
    let step = search.next();
    while (!step.done) step = search.next(step.value.map(readFolder));
    return keep(directory, step.value);
  } catch (error) {
    return failed(error);
  }
}

/**
 * Looks for them while others are served, so that the call above has them at once: a network drive takes seconds for
 * the thousand folders of a project. Never fails.
 */
export function prepareProjectContextFiles(directory: string): Promise<void> {
  if (freshFiles(directory)) return Promise.resolve();
  const search = running.get(directory) ?? searchAside(directory).finally(() => running.delete(directory));
  running.set(directory, search);
  return search;
}

async function searchAside(directory: string): Promise<void> {
  try {
    const search = searchIn(directory);
    let step = search.next();
    while (!step.done) {
      const listings = step.value.map((path) => listEntries(path).catch(() => undefined));
      step = search.next(await Promise.all(listings));
    }
    keep(directory, step.value);
  } catch (error) {
    failed(error);
  }
}

function keep(directory: string, found: string[]): string[] {
  const files = found.toSorted(byDepth).slice(0, MAX_CONTEXT_FILES);
  debug(`[findAllProjectContextFiles] Found ${found.length} files, returning ${files.length}`);
  contextFileCache.set(directory, { files, ts: Date.now() });
  return files;
}

function failed(error: unknown): string[] {
  debug('[findAllProjectContextFiles] Error searching directory:', error);
  return [];
}

const depthOf = (path: string) => path.split('/').length;
const byDepth = (a: string, b: string) => depthOf(a) - depthOf(b) || a.localeCompare(b, 'en');

/** Nothing for a folder that can't be read, which says nothing about the others. */
type Listing = Dirent[] | undefined;

/**
 * Asks for the listings of some folders at a time. Level by level, so that the limit costs the deepest files. Links to
 * folders are not followed: they can lead in a circle.
 */
function* searchIn(root: string): Generator<string[], string[], Listing[]> {
  const found: string[] = [];
  const waiting = [''];
  for (let entries = 0; waiting.length > 0 && entries < MAX_ENTRIES;) {
    const folders = waiting.splice(0, FOLDERS_AT_ONCE);
    const listings = yield folders.map((folder) => join(root, folder));
    for (const [index, folder] of folders.entries()) {
      const children = listings[index] ?? [];
      if (!folder && !listings[index]) throw new Error(`${root} can't be read`);
      entries += children.length;
      for (const child of children) {
        if (child.name.startsWith('.')) continue;
        const path = folder ? `${folder}/${child.name}` : child.name;
        if (child.isDirectory() && !excluded.has(child.name)) waiting.push(path);
        else if (CONTEXT_FILE.test(child.name) && leadsToFile(join(root, path))) found.push(path);
      }
    }
  }
  return found;
}

/** Projects often keep one instruction file and link the others to it. */
function leadsToFile(path: string): boolean {
  return attempt(() => statSync(path).isFile(), false);
}

function readFolder(path: string): Listing {
  return attempt(() => readEntries(path));
}

/** Only their names: the model reads the files itself. */
export function getProjectContextFilesPrompt(workingDirectory?: string): string {
  const files = workingDirectory ? findAllProjectContextFiles(workingDirectory) : [];
  if (files.length === 0) return '';
  return [
    '',
    `<project_context_files working_directory="${workingDirectory}">`,
    ...files.map((file) => `- ${file}${file.includes('/') ? '' : ' (root)'}`),
    '</project_context_files>',
  ].join('\n');
}
