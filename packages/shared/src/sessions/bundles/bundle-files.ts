/*
 * Turns a folder into a list of files in base64 and writes such a list back into a folder.
 * Measuring and collecting share `walk`, so with the same options they cover the same files, and a
 * caller can measure before it loads anything. Restoring validates each file and its resolved path
 * right before writing it. The loops pause between files.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { dirname, join, relative, resolve, sep } from 'node:path';
import { debug } from '../../utils/debug.ts';
import { readEntries } from '../../utils/disk/entries.ts';
import { toPortableName } from '../../utils/disk/file-name.ts';
import { createPauses } from '../../utils/pauses.ts';
import type { BundleFile } from './bundle-types.ts';

export const MAX_BUNDLE_SIZE_BYTES: number = 100 * 1024 * 1024;

/** The way through the thread pool takes longer than reading or writing less. */
const LARGE_BYTES = 2 ** 20;

interface CollectOptions {
  skipFiles?: ReadonlySet<string>;
  skipDirs?: ReadonlySet<string>;
}

export function toPortableRelPath(path: string): string {
  return path.split(sep).join('/');
}

/**
 * On Windows each name is also made one that the system can hold, so `data/aux.txt` ends up as
 * `_aux.txt` in `data`.
 */
export function fromPortableRelPath(path: string): string {
  const names = path.split('/');
  return (process.platform === 'win32' ? names.map(toPortableName) : names).join(sep);
}

/** Bytes of all files that `collectDirectoryFiles` would read into memory. */
export async function measureDirectoryFiles(folder: string, options: CollectOptions = {}): Promise<number> {
  const pause = createPauses();
  let total = 0;
  for (const path of walk(folder, options)) {
    // A file that vanished since it was listed counts as 0. The total is in raw bytes, not in
    // base64.
    total += statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    await pause();
  }
  return total;
}

/** Every file below the folder but hidden ones and links, sorted by path. */
export async function collectDirectoryFiles(folder: string, options: CollectOptions = {}): Promise<BundleFile[]> {
  const pause = createPauses();
  const files: BundleFile[] = [];
  for (const path of walk(folder, options)) {
    try {
      const { size } = statSync(path);
      const content = size > LARGE_BYTES ? await readFile(path) : readFileSync(path);
      const relativePath = toPortableRelPath(relative(folder, path));
      // The size comes from the bytes read, not from `statSync`, so it fits the content even if
      // the file grew in between. A file that fails is logged and left out.
      files.push({ relativePath, contentBase64: content.toString('base64'), size: content.length });
    } catch (error) {
      debug(`[bundle-files] Failed to read file ${path}:`, error);
    }
    await pause();
  }
  // Compares code units, not by locale, so the order is the same on every machine: `B` comes
  // before `a`.
  return files.toSorted((a, b) => (a.relativePath < b.relativePath ? -1 : 1));
}

/** What is wrong with a file that came from elsewhere, or null. */
export function validateBundleFile(file: BundleFile): string | null {
  const { relativePath: path, contentBase64, size } = file;
  // Must come first, as the tests below call string methods. The next one refuses `..` anywhere,
  // even in `a..b.txt`.
  if (typeof path !== 'string' || !path) return 'Missing or invalid relativePath';
  if (path.includes('..')) return `Path traversal detected: ${path}`;
  if (/^[/\\]/.test(path)) return `Absolute path not allowed: ${path}`;
  if (path.includes('\\')) return `Backslash path separator not allowed: ${path}`;
  if (path.includes('//')) return `Invalid path (double slash): ${path}`;
  if (typeof contentBase64 !== 'string') return `Invalid contentBase64 for ${path}`;
  if (typeof size !== 'number' || size < 0) return `Invalid size for ${path}`;
  // Computed from the text's length and padding without decoding: `eA==` gives 1.
  return checkSize(file, Buffer.byteLength(contentBase64, 'base64'));
}

const checkSize = ({ relativePath, size }: BundleFile, actual: number): string | null =>
  actual === size ? null : `Size mismatch for ${relativePath}: declared ${size}, actual ${actual}`;

/** Throws at the first file that is not sound; those before it stay written. */
export async function restoreFiles(folder: string, files: readonly BundleFile[]): Promise<void> {
  const pause = createPauses();
  const target = resolve(folder);
  for (const file of files) {
    // `String` keeps a missing content from throwing here, so that the validation can name the
    // problem.
    const content = Buffer.from(String(file.contentBase64), 'base64');
    // Compares the decoded length as well, because the decoder skips foreign characters: `****`
    // counts as 3 bytes by its length but decodes to 0.
    const problem = validateBundleFile(file) ?? checkSize(file, content.length);
    if (problem) throw new Error(`Invalid bundle file: ${problem}`);
    const path = resolve(target, fromPortableRelPath(file.relativePath));
    // A drive letter ("C:x") leaves the folder without any of the signs checked above.
    if (path !== target && !path.startsWith(target + sep)) {
      throw new Error(`Path escapes target directory: ${file.relativePath}`);
    }
    mkdirSync(dirname(path), { recursive: true });
    if (content.length > LARGE_BYTES) await writeFile(path, content);
    else writeFileSync(path, content);
    await pause();
  }
}

/**
 * Yields paths one by one, depth first. The skipped names apply at every depth, and a link is
 * neither directory nor file here, so it is passed over.
 */
function* walk(folder: string, options: CollectOptions): Generator<string> {
  for (const entry of listEntries(folder)) {
    if (entry.name.startsWith('.')) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory() && !options.skipDirs?.has(entry.name)) yield* walk(path, options);
    if (entry.isFile() && !options.skipFiles?.has(entry.name)) yield path;
  }
}

/**
 * A missing folder counts as empty. Other errors pass through `walk` to the caller, even in
 * `collectDirectoryFiles`, whose `try` covers only the reading.
 */
function listEntries(folder: string) {
  try {
    return readEntries(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
