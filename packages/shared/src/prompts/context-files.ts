import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { debug } from '../utils/debug.ts';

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

const CONTEXT_FILE = /^(?:agents|claude)\.md$/i;
const excluded = new Set(EXCLUDED_DIRECTORIES);

/** By the directory as it was given. */
const contextFileCache = new Map<string, { files: string[]; ts: number }>();

export function invalidateContextFileCache(directory: string): void {
  contextFileCache.delete(directory);
}

/** The project's own instruction files, those near the top first. */
export function findAllProjectContextFiles(directory: string): string[] {
  const cached = contextFileCache.get(directory);
  if (cached && Date.now() - cached.ts < CONTEXT_FILE_CACHE_TTL) {
    debug(`[findAllProjectContextFiles] Cache hit for ${directory} (${cached.files.length} files)`);
    return cached.files;
  }
  try {
    const found = search(directory);
    const files = found.sort(byDepth).slice(0, MAX_CONTEXT_FILES);
    debug(`[findAllProjectContextFiles] Found ${found.length} files, returning ${files.length}`);
    contextFileCache.set(directory, { files, ts: Date.now() });
    return files;
  } catch (error) {
    debug('[findAllProjectContextFiles] Error searching directory:', error);
    return [];
  }
}

const depthOf = (path: string) => path.split('/').length;
const byDepth = (a: string, b: string) => depthOf(a) - depthOf(b) || a.localeCompare(b, 'en');

/** Level by level, so that the limit costs the deepest files. Links to folders are not followed: they can lead in a circle. */
function search(root: string): string[] {
  const found: string[] = [];
  let entries = 0;
  for (let level = [''], next: string[] = []; level.length > 0 && entries < MAX_ENTRIES; level = next, next = []) {
    for (const folder of level) {
      const children = readFolder(join(root, folder), folder === '');
      entries += children.length;
      for (const child of children) {
        if (child.name.startsWith('.')) continue;
        const path = folder ? `${folder}/${child.name}` : child.name;
        if (child.isDirectory() && !excluded.has(child.name)) next.push(path);
        else if (CONTEXT_FILE.test(child.name) && leadsToFile(join(root, path))) found.push(path);
      }
      if (entries >= MAX_ENTRIES) break;
    }
  }
  return found;
}

/** Projects often keep one instruction file and link the others to it. */
function leadsToFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

function readFolder(path: string, isRoot: boolean) {
  try {
    return readdirSync(path, { withFileTypes: true });
  } catch (error) {
    // A folder that may not be read says nothing about the others.
    if (isRoot) throw error;
    return [];
  }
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
