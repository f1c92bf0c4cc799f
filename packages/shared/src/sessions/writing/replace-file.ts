import { closeSync, fsync, openSync, read, renameSync, rmSync, writeFile } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { cutText } from '../../utils/cut-text.ts';
import { noteSavedFile } from '../../utils/disk/file-changes.ts';
import { canRenameLater } from '../../utils/disk/files.ts';

/**
 * A long session is written in pieces, so that other work gets its turn between them. Each way to them fills one buffer
 * again and again: fresh memory for each piece costs many times what filling it does.
 */
const PIECE_BYTES = 2 ** 17;
/** A character has up to three bytes for each unit of its text. */
const PIECE_LENGTH = PIECE_BYTES / 4;

const append = promisify(writeFile);
const flushToDisk = promisify(fsync);
const readChunk = promisify(read);

/** Each piece has to be written before the next one is asked for. */
export type Content = Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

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
      noteSavedFile(path);
      return true;
    }
    return false;
  } finally {
    removeQuietly(temporary);
  }
}

export function* joinLines(lines: Iterable<string>): Generator<Uint8Array> {
  const buffer = Buffer.allocUnsafe(PIECE_BYTES);
  let length = 0;
  for (const line of lines) {
    for (const text of cutText(`${line}\n`, PIECE_LENGTH)) {
      if (length + text.length * 3 > PIECE_BYTES) {
        yield buffer.subarray(0, length);
        length = 0;
      }
      length += buffer.write(text, length);
    }
  }
  if (length > 0) yield buffer.subarray(0, length);
}

/** The start, then what the file holds from the given byte on. */
export async function* readRest(path: string, from: number, start: string): AsyncGenerator<Uint8Array> {
  yield Buffer.from(start);
  const file = openSync(path, 'r');
  const piece = Buffer.allocUnsafe(PIECE_BYTES);
  try {
    for (let position = from; ;) {
      const { bytesRead } = await readChunk(file, piece, 0, PIECE_BYTES, position);
      if (bytesRead === 0) return;
      yield piece.subarray(0, bytesRead);
      position += bytesRead;
    }
  } finally {
    closeSync(file);
  }
}

async function writeFlushed(path: string, content: Content): Promise<void> {
  const file = openSync(path, 'w');
  try {
    for await (const piece of content) await append(file, piece);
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
