import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { attempt } from '@velto/core/attempt';
import { isProcessAlive } from '../process-alive.ts';
import { linkFile } from './link-file.ts';

/**
 * Keeps work on a file apart between processes that share it. A lock is a file with its holder's
 * process id; one whose holder died, or that is older than its work can last, is abandoned and taken over.
 */
interface ProcessLockOptions {
  /** Longer than the work can take. */
  abandonedAfterMs: number;
  /** How long to wait for another holder before giving up. */
  patienceMs: number;
  /** Fail when the lock's folder is gone, instead of making it: somebody deleted it on purpose. */
  folderMustExist?: boolean;
}

const RETRY_MS = 10;
/** The marks of the locks that this process holds. */
const held = new Set<string>();
const sleeper = new Int32Array(new SharedArrayBuffer(4));

export function withProcessLockSync<T>(path: string, options: ProcessLockOptions, work: () => T): T {
  const deadline = Date.now() + options.patienceMs;
  let release: (() => void) | undefined;
  while (!(release = tryLock(path, options))) {
    if (Date.now() > deadline) throw lockedError(path);
    Atomics.wait(sleeper, 0, 0, RETRY_MS);
  }
  try {
    return work();
  } finally {
    release();
  }
}

export async function withProcessLock<T>(
  path: string,
  options: ProcessLockOptions,
  work: () => Promise<T>,
): Promise<T> {
  const deadline = Date.now() + options.patienceMs;
  let release: (() => void) | undefined;
  while (!(release = tryLock(path, options))) {
    if (Date.now() > deadline) throw lockedError(path);
    await wait(RETRY_MS * 5);
  }
  try {
    return await work();
  } finally {
    release();
  }
}

/** True while any process, this one too, works under the lock. */
export function isProcessLockHeld(path: string, options: ProcessLockOptions): boolean {
  const mark = readMark(path);
  return mark !== undefined && !isAbandoned(path, mark, options.abandonedAfterMs);
}

const lockedError = (path: string) => new Error(`Another process keeps ${path} locked`);

function tryLock(path: string, options: ProcessLockOptions): (() => void) | undefined {
  const mark = `${process.pid} ${randomUUID()}`;
  if (!create(path, mark, options)) {
    clearAbandoned(path, options.abandonedAfterMs);
    if (!create(path, mark, options)) return undefined;
  }
  held.add(mark);
  return () => {
    held.delete(mark);
    // Whoever took over an abandoned lock holds it now; removing it would let a third one in.
    if (readMark(path) === mark) rmSync(path, { force: true });
  };
}

function create(path: string, mark: string, options: ProcessLockOptions): boolean {
  try {
    writeFileSync(path, mark, { flag: 'wx', mode: 0o600 });
    return true;
  } catch (error) {
    const { code, syscall } = error as NodeJS.ErrnoException;
    if (code === 'EEXIST') return false;
    // A full drive takes the name without the mark, and the next to come would wait for whoever is writing it.
    if (syscall === 'write') rmSync(path, { force: true });
    // Windows refuses a name whose old file is still being deleted.
    if (process.platform === 'win32' && (code === 'EPERM' || code === 'EBUSY')) return false;
    if (code !== 'ENOENT' || options.folderMustExist) throw error;
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    return create(path, mark, options);
  }
}

function clearAbandoned(path: string, abandonedAfterMs: number): void {
  const mark = readMark(path);
  if (mark === undefined || !isAbandoned(path, mark, abandonedAfterMs)) return;
  const aside = `${path}.${randomUUID()}`;
  try {
    renameSync(path, aside);
    // Between the look and the rename another process may have taken over: then this is its live lock.
    if (readMark(aside) !== mark) linkFile(aside, path);
  } catch {
    // Somebody else was faster.
  }
  rmSync(aside, { force: true });
}

function isAbandoned(path: string, mark: string, abandonedAfterMs: number): boolean {
  const age = Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
  if (age > abandonedAfterMs) return true;
  const holder = Number.parseInt(mark, 10);
  // A holder creates its file first and writes its mark a moment later.
  if (Number.isNaN(holder)) return age > 1000;
  // In a container, the next start has the number of the process that died.
  return holder === process.pid ? !held.has(mark) : !isProcessAlive(holder);
}

function readMark(path: string): string | undefined {
  return attempt(() => readFileSync(path, 'utf8'));
}
