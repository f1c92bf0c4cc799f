/*
 * Saves what tools return as files under a session's folder, in `downloads`, `downloads/assets` or
 * `long_responses`. Most saves go through `writeNewFile`, which tries one name after another until
 * it finds a free one; extracted assets instead get a name derived from their content. Both ways
 * call `makeFolder` first. `writeNewFile` throws, while the save functions built on it log the
 * error and give back an error value or `undefined`, so a tool result is never lost to an
 * exception from here.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import { createLogger } from '../debug.ts';
import { createFile } from '../disk/files.ts';
import { requirePresentAbove } from '../disk/workspace-presence.ts';
import { formatBytes } from './binary.ts';

export const LONG_RESPONSES_DIR = 'long_responses';
const MAX_ATTEMPTS = 100;
const log = createLogger('large-response');

type DownloadResult =
  | { type: 'file_download'; path: string; filename: string; mimeType: string | null; size: number; sizeHuman: string }
  | { type: 'file_download_error'; error: string };

export interface SavedFile {
  absolutePath: string;
  /** To the session's folder. */
  relativePath: string;
}

export interface SavedAsset extends SavedFile {
  mimeType: string | null;
  ext: string;
  size: number;
  sizeHuman: string;
  sha256: string;
  jsonPath: string;
  source: string;
}

/**
 * A run of separators, reserved signs, blanks and underscores becomes one underscore, and then one
 * at either end goes: "../tool" gives ".._tool". A text of nothing but such characters gives an
 * empty string, so callers that need a name must supply one.
 */
export function sanitizeFilename(text: string): string {
  return text
    .replace(/[/\\:*?"<>|\s_]+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 200);
}

/** The time for a file's name: 19 characters end with the seconds, 23 with the milliseconds. */
export const fileStamp = (length: 19 | 23): string => new Date().toISOString().replace(/[:.]/g, '-').slice(0, length);
export const fileLabel = (path: string): string => path.replace(/[^A-Za-z0-9]/g, '_').slice(0, 30);
/**
 * The time goes down to the second only, so two downloads of one tool can ask for the same name;
 * the counter in `writeNewFile` keeps them apart.
 */
export const downloadName = (toolName: string, extension: string): string =>
  `${sanitizeFilename(toolName)}_${fileStamp(19)}${extension}`;

class TooManyCollisions extends Error {}

/**
 * The counter goes before the last extension: "a.pdf" gives "a-1.pdf". A dot at the very start
 * begins no extension, so ".b" gives ".b-1".
 */
function withCounter(name: string, counter: number): string {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? `${name.slice(0, dot)}-${counter}${name.slice(dot)}` : `${name}-${counter}`;
}

function makeFolder(folder: string): void {
  // Has to come before the recursive `mkdirSync`, which would create the missing parents too, and
  // so put an empty folder where an absent workspace belongs.
  requirePresentAbove(folder);
  mkdirSync(folder, { recursive: true });
}

/** Never replaces a file: a taken name gets a counter. Gives the path. */
export function writeNewFile(folder: string, name: string, content: string | Uint8Array): string {
  makeFolder(folder);
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const path = join(folder, attempt === 0 ? name : withCounter(name, attempt));
    try {
      // The `wx` flag makes the check for an existing file and its creation one step, so two
      // writers can't both take the same name.
      writeFileSync(path, content, { flag: 'wx' });
      return path;
    } catch (error) {
      // Another name helps only against a taken one. Other errors, such as a full disk, would come
      // back at each attempt and are thrown at once.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
  // Reached after the plain name and the counters 1 to 99 were all taken.
  throw new TooManyCollisions(`Failed to save file after ${MAX_ATTEMPTS} attempts - too many collisions`);
}

function describeFailure(error: NodeJS.ErrnoException): string {
  // This message is already a whole sentence; errors of the file system get a beginning that tells
  // which step failed.
  if (error instanceof TooManyCollisions) return error.message;
  return `Failed to ${error.syscall === 'mkdir' ? 'create downloads directory' : 'save file'}: ${error.message}`;
}

export function saveBinaryResponse(
  sessionPath: string,
  name: string,
  bytes: Uint8Array,
  mimeType: string | null,
): DownloadResult {
  try {
    const path = writeNewFile(join(sessionPath, 'downloads'), name, bytes);
    const size = bytes.length;
    // The name is read back from the path, since a counter may have changed the one that was asked
    // for.
    return { type: 'file_download', path, filename: basename(path), mimeType, size, sizeHuman: formatBytes(size) };
  } catch (error) {
    log.debug('Failed to save a download:', error);
    return { type: 'file_download_error', error: describeFailure(error as Error) };
  }
}

function saveText(sessionPath: string, name: string, text: string): SavedFile | undefined {
  try {
    // The stamp stands in front, so that names in this folder sort by time.
    const absolutePath = writeNewFile(join(sessionPath, LONG_RESPONSES_DIR), `${fileStamp(23)}_${name}`, text);
    return { absolutePath, relativePath: relative(sessionPath, absolutePath) };
  } catch (error) {
    log.debug('Failed to save a response:', error);
    return undefined;
  }
}

const nameOfTool = (toolName: string) => sanitizeFilename(toolName) || 'tool_result';

export const saveLargeResponse = (sessionPath: string, toolName: string, label: string, text: string) =>
  saveText(sessionPath, `${sanitizeFilename(toolName)}_${fileLabel(label)}.txt`, text);

export const saveJsonArtifact = (sessionPath: string, toolName: string, suffix: string, text: string) =>
  saveText(sessionPath, `${nameOfTool(toolName)}_${suffix}.json`, text);

/** Named by its content, so that equal payloads share one file. */
export function saveExtractedAsset(
  sessionPath: string,
  toolName: string,
  bytes: Uint8Array,
  { ext, mimeType, jsonPath, source }: Pick<SavedAsset, 'ext' | 'mimeType' | 'jsonPath' | 'source'>,
): SavedAsset | undefined {
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const folder = join(sessionPath, 'downloads', 'assets');
  // Sixteen hexadecimal digits of the hash go into the name, the whole hash into the result. Tool
  // name and extension are part of the name too, so equal bytes share a file only where these
  // agree.
  const absolutePath = join(folder, `${nameOfTool(toolName)}_${sha256.slice(0, 16)}${ext}`);
  try {
    makeFolder(folder);
    if (!existsSync(absolutePath)) void createFile(absolutePath, bytes);
  } catch (error) {
    log.debug('Failed to save an asset:', error);
    return undefined;
  }
  const relativePath = relative(sessionPath, absolutePath);
  const size = bytes.length;
  return { absolutePath, relativePath, mimeType, ext, size, sizeHuman: formatBytes(size), sha256, jsonPath, source };
}
