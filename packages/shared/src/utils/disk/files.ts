import {
  chmodSync,
  closeSync,
  fchmodSync,
  fsyncSync,
  openSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { randomBytes } from 'node:crypto';
import { open } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { createKeyedMutex } from '../keyed-mutex.ts';
import { noteSavedFile } from './file-changes.ts';
import { noteRead } from './read-in-step.ts';
import { finishBeforeEnd } from './unfinished-work.ts';
import { unwritten } from './unwritten.ts';

export { readFileAttachment } from '../content/attachments.ts';
export { getFileType, getMimeType } from '../content/file-types.ts';
export { IMAGE_LIMITS, validateImageForClaudeAPI } from '../content/image-limits.ts';

/** Throws for text that is no JSON. Some editors put a byte-order mark first, which `JSON.parse` refuses. */
export function safeJsonParse(text: string): unknown {
  return JSON.parse(text.startsWith('\uFEFF') ? text.slice(1) : text);
}

/** Nothing for a file that is missing; any other failure is thrown. */
export function readTextFile(path: string): string | undefined {
  try {
    if (unwritten.get(path)?.text !== null) return readText(path);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  noteRead(path, null);
  return undefined;
}

function readText(path: string): string {
  const text = unwritten.get(path)?.text ?? readFileSync(path, 'utf8');
  noteRead(path, text);
  return text;
}

export const readJsonFileSync = (path: string): unknown => safeJsonParse(readText(path));

/** Nothing for a file that is missing or damaged. */
export function tryReadJsonFileSync(path: string): unknown {
  return attempt(() => readJsonFileSync(path));
}

/** Names that `atomicWriteFileSync` gives to a file until it is complete. */
export const TEMPORARY_FILE_PATTERN = /^\..+\.\d+-[0-9a-f]{12}\.tmp$/;

interface AtomicWriteOptions {
  /** Permissions for a file with secrets, which may have come back from a copy with others. Else it keeps its own. */
  mode?: number;
}

/** Takes from everybody else the rights to what exists. */
export function keepToOwner(path: string, mode: number): void {
  attempt(() => {
    // Some external and network drives know no permissions.
    if (statSync(path).mode & 0o077) chmodSync(path, mode);
  });
}

/**
 * Replaces the file's content so that a reader, or a crash at any moment, finds the old text or the new, never a part.
 * The folder must exist.
 */
export function atomicWriteFileSync(
  path: string,
  content: string | Uint8Array,
  options: AtomicWriteOptions = {},
): void {
  replaceSync(path, content, { ...options, isFlushed: true });
}

/**
 * For a file that doesn't exist yet. It is there at once, and others are served until this settles; a power cut before
 * that may leave it empty.
 */
export function createFile(path: string, content: string | Uint8Array): Promise<void> {
  // Windows replaces no file that is open, and the next change of this one may come before a later flush is done.
  const isFlushed = process.platform === 'win32';
  const target = replaceSync(path, content, { isFlushed });
  return isFlushed ? Promise.resolve() : finishBeforeEnd(flush(target));
}

function replaceSync(
  path: string,
  content: string | Uint8Array,
  { mode: newMode, isFlushed }: AtomicWriteOptions & { isFlushed: boolean },
): string {
  const { target, mode, temporary } = planWrite(path, newMode);
  try {
    write(temporary, content, mode, isFlushed);
    renameOver(temporary, target);
    noteSavedFile(path);
    return target;
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

const inTurn = createKeyedMutex();

interface LaterWriteOptions extends AtomicWriteOptions {
  /** Called once the content is on the disk; without a call of `replace` the file stays as it is. */
  onFlushed?: (replace: () => void) => void;
}

/** The same for what a person writes: on a busy disk the flush can take seconds, in which others are served. */
export function atomicWriteFile(
  path: string,
  content: string | Uint8Array,
  { mode: newMode, onFlushed = (replace) => replace() }: LaterWriteOptions = {},
): Promise<void> {
  const write = async () => {
    const { target, mode, temporary } = planWrite(path, newMode);
    try {
      const file = await open(temporary, 'wx', mode);
      try {
        if (mode !== undefined) restoreMode(file.fd, mode);
        await file.writeFile(content);
        await file.sync();
      } finally {
        await file.close();
      }
      onFlushed(() => {
        renameOver(temporary, target);
        noteSavedFile(path);
      });
    } finally {
      rmSync(temporary, { force: true });
    }
  };
  return finishBeforeEnd(inTurn(path, write));
}

function planWrite(path: string, newMode?: number) {
  const target = followLink(path);
  const mode = newMode ?? statSync(target, { throwIfNoEntry: false })?.mode;
  // Not ending in ".json", or watchers and folder lists would take the half-written file for a real one.
  const name = `.${basename(target)}.${process.pid}-${randomBytes(6).toString('hex')}.tmp`;
  return { target, mode: mode === undefined ? undefined : mode & 0o777, temporary: join(dirname(target), name) };
}

/** A rename onto a link would replace the link; people keep their settings elsewhere and link them here. */
export function followLink(path: string): string {
  return attempt(() => realpathSync(path), path);
}

async function flush(path: string): Promise<void> {
  const file = await open(path, 'r+');
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

function write(path: string, content: string | Uint8Array, mode: number | undefined, isFlushed: boolean): void {
  const file = openSync(path, 'wx', mode);
  try {
    if (mode !== undefined) restoreMode(file, mode);
    writeFileSync(file, content);
    // Without the flush, a power cut after the rename can leave the new name with no content.
    if (isFlushed) fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/** Opening a file never gives it more than the process's mask allows, so this can only fail to widen. */
function restoreMode(file: number, mode: number): void {
  try {
    fchmodSync(file, mode);
  } catch {
    // Some external and network drives know no permissions.
  }
}

const BUSY = new Set(['EPERM', 'EACCES', 'EBUSY']);

/** Windows refuses to replace a file while a virus scanner or another reader has it open. */
export const canRenameLater = (error: unknown, attempt: number): boolean =>
  process.platform === 'win32' && attempt < 10 && BUSY.has((error as NodeJS.ErrnoException).code ?? '');

function renameOver(from: string, to: string): void {
  for (let attempt = 1; ; attempt++) {
    try {
      return renameSync(from, to);
    } catch (error) {
      if (!canRenameLater(error, attempt)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, attempt * 5);
    }
  }
}

/** Differs once the file was written or replaced; empty for one that can't be seen. */
export function stampOfFile(path: string): string {
  const coming = unwritten.get(path);
  if (coming) return `unwritten ${coming.number}`;
  try {
    const { ino, mtimeMs, size } = statSync(path);
    return `${ino} ${mtimeMs} ${size}`;
  } catch {
    return '';
  }
}
