/*
 * Reads a file from disk into an attachment record. The size is asked for first, so a file that is
 * too large is refused before its content is loaded; then the type decides between text, which may
 * be cut, and base64.
 */
import { readFileSync, statSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { getFileType, getMimeType, type FileAttachment } from './file-types.ts';

export const MAX_FILE_SIZE = 20 * 1024 * 1024;
export const MAX_TEXT_SIZE = 100 * 1024;

/** Gives null for what is no readable file; only a file over the size limit throws, so that the user learns why. */
export function readFileAttachment(filePath: string): FileAttachment | null {
  const path = resolve(filePath);
  const size = sizeOfFile(path);
  if (size === undefined) return null;
  const name = basename(path);
  if (size > MAX_FILE_SIZE) {
    throw new Error(`File too large: ${name} (${Math.round(size / 1024 / 1024)}MB > 20MB limit)`);
  }
  const type = getFileType(path);
  const record: FileAttachment = { type, path, name, mimeType: getMimeType(path), size };
  try {
    const bytes = readFileSync(path);
    return type === 'text'
      ? { ...record, text: cutText(bytes.toString('utf8'), size) }
      : { ...record, base64: bytes.toString('base64') };
  } catch {
    // The file can still vanish or be unreadable after its size was taken.
    return null;
  }
}

function sizeOfFile(path: string): number | undefined {
  try {
    const stats = statSync(path);
    return stats.isFile() ? stats.size : undefined;
  } catch {
    return undefined;
  }
}

function cutText(text: string, size: number): string {
  // `size` counts the bytes on disk: 307,200 of them are shown as 300KB in the note.
  if (size <= MAX_TEXT_SIZE) return text;
  const kilobytes = Math.round(size / 1024);
  return `${text.slice(0, MAX_TEXT_SIZE)}\n\n[File truncated - showing first 100KB of ${kilobytes}KB]`;
}
