import { closeSync, fsync, openSync, read, renameSync, rmSync, writeFile } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { cutText } from '../../utils/cut-text.ts';
import { canRenameLater } from '../../utils/disk/files.ts';

/** A long session is written in pieces, so that other work gets its turn between them. */
const CHUNK_LENGTH = 1 << 19;

const append = promisify(writeFile);
const flushToDisk = promisify(fsync);
const readChunk = promisify(read);

type Content = Iterable<string> | AsyncIterable<string | Uint8Array>;

/**
 * Writes the content to a temporary neighbour and renames it over the file, unless nobody wants the result any more by
 * then. Tells whether the file was replaced.
 */
export async function replaceFile(path: string, content: Content, isWanted: () => boolean): Promise<boolean> {
  const temporary = `${path}.tmp`;
  try {
    await writeFlushed(temporary, content);
    if (isWanted()) {
      await renameOver(temporary, path);
      return true;
    }
    return false;
  } finally {
    removeQuietly(temporary);
  }
}

export function* joinLines(lines: Iterable<string>): Generator<string> {
  let chunk = '';
  for (const line of lines) {
    if (chunk.length + line.length < CHUNK_LENGTH) chunk += `${line}\n`;
    else {
      // Apart, since joining copies the line, and one can be as long as all others.
      yield chunk;
      yield line;
      chunk = '\n';
    }
  }
  if (chunk) yield chunk;
}

/** The start, then what the file holds from the given byte on. */
export async function* readRest(path: string, from: number, start: string): AsyncGenerator<string | Uint8Array> {
  yield start;
  const file = openSync(path, 'r');
  try {
    for (let position = from; ;) {
      const { bytesRead, buffer } = await readChunk(file, Buffer.allocUnsafe(CHUNK_LENGTH), 0, CHUNK_LENGTH, position);
      if (bytesRead === 0) return;
      yield buffer.subarray(0, bytesRead);
      position += bytesRead;
    }
  } finally {
    closeSync(file);
  }
}

async function writeFlushed(path: string, content: Content): Promise<void> {
  const file = openSync(path, 'w');
  try {
    for await (const chunk of content) {
      const pieces = typeof chunk === 'string' ? cutText(chunk, CHUNK_LENGTH) : [chunk];
      for (const piece of pieces) await append(file, piece);
    }
    // Without the flush, a power cut after the rename can leave the new name with no content.
    await flushToDisk(file);
  } finally {
    closeSync(file);
  }
}

/** Gone already after a rename; and a failure to tidy up must not hide why the write failed. */
function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // The next listing tries again.
  }
}

async function renameOver(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (!canRenameLater(error, attempt)) throw error;
      await delay(attempt * 5);
    }
  }
}
