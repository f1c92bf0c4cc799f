import { mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { attempt } from '@velto/core/attempt';
import { isProcessAlive } from '../process-alive.ts';
import { linkFile } from './link-file.ts';
import { processTable } from './process-table.ts';

/**
 * Keeps work on a file apart between processes that share it, on this computer or another one. A lock is a file with
 * its holder's process id; one whose holder died, or that is older than its work can last, is abandoned and taken over.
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
/** Whoever can't see the holder's process judges by these. */
const SIGN_OF_LIFE_MS = 2000;
const SILENT_MS = 10_000;
/** To judge the age of another computer's lock, something has to be written. */
const TRIES_BETWEEN_LOOKS = 20;

/** The marks of the locks that this process holds. */
const held = new Set<string>();
const sleeper = new Int32Array(new SharedArrayBuffer(4));

interface HeldLock {
  mark: string;
  release: () => void;
}

export function withProcessLockSync<T>(path: string, options: ProcessLockOptions, work: () => T): T {
  const deadline = Date.now() + options.patienceMs;
  let lock: HeldLock | undefined;
  for (let tries = 1; !(lock = tryLock(path, options, tries)); tries++) {
    if (Date.now() > deadline) throw lockedError(path);
    Atomics.wait(sleeper, 0, 0, Math.min(tries, RETRY_MS));
  }
  try {
    return work();
  } finally {
    lock.release();
  }
}

/** `isHeld` tells `work` whether the lock still holds: while the computer slept, another one may have taken it. */
export async function withProcessLock<T>(
  path: string,
  options: ProcessLockOptions,
  work: (isHeld: () => boolean) => Promise<T>,
): Promise<T> {
  const deadline = Date.now() + options.patienceMs;
  let lock: HeldLock | undefined;
  for (let tries = 1; !(lock = tryLock(path, options, tries)); tries++) {
    if (Date.now() > deadline) throw lockedError(path);
    await wait(RETRY_MS * Math.min(tries, 5));
  }
  const { mark, release } = lock;
  const isHeld = () => readMark(path) === mark;
  const showLife = () => attempt(() => isHeld() && writeFileSync(path, mark, { flag: 'r+' }));
  const signs = setInterval(showLife, SIGN_OF_LIFE_MS).unref();
  try {
    return await work(isHeld);
  } finally {
    clearInterval(signs);
    release();
  }
}

/** True while any process, this one too, works under the lock. */
export function isProcessLockHeld(path: string, options: ProcessLockOptions): boolean {
  const mark = readMark(path);
  return mark !== undefined && !isAbandoned(path, mark, options.abandonedAfterMs);
}

const lockedError = (path: string) => new Error(`Another process keeps ${path} locked`);

function tryLock(path: string, options: ProcessLockOptions, tries: number): HeldLock | undefined {
  const mark = `${process.pid} ${randomUUID()} ${processTable()}`;
  if (!create(path, mark, options)) {
    const holder = readMark(path);
    if (holder !== undefined && isForeign(holder) && tries % TRIES_BETWEEN_LOOKS) return undefined;
    clearAbandoned(path, options.abandonedAfterMs);
    if (!create(path, mark, options)) return undefined;
  }
  held.add(mark);
  const release = () => {
    held.delete(mark);
    // Whoever took over an abandoned lock holds it now; removing it would let a third one in.
    if (readMark(path) === mark) rmSync(path, { force: true });
  };
  return { mark, release };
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
  } catch (error) {
    // Nobody can take it away as long as the drive can only be read.
    if ((error as NodeJS.ErrnoException).code === 'EROFS') throw error;
    // Somebody else was faster.
  }
  rmSync(aside, { force: true });
}

/** Older versions name no table. */
const isForeign = (mark: string): boolean => ![undefined, processTable()].includes(mark.split(' ')[2]);

function isAbandoned(path: string, mark: string, abandonedAfterMs: number): boolean {
  if (isForeign(mark)) return ageOnDrive(path) > SILENT_MS;
  const age = Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? Date.now());
  if (age > abandonedAfterMs) return true;
  const holder = Number.parseInt(mark, 10);
  // A holder creates its file first and writes its mark a moment later.
  if (Number.isNaN(holder)) return age > 1000;
  // In a container, the next start has the number of the process that died.
  return holder === process.pid ? !held.has(mark) : !isProcessAlive(holder);
}

/** By the drive's own clock, since that of another computer may be minutes off. */
function ageOnDrive(path: string): number {
  const probe = `${path}.${randomUUID()}`;
  try {
    writeFileSync(probe, '');
    return Math.abs(statSync(probe).mtimeMs - statSync(path).mtimeMs);
  } catch {
    return 0;
  } finally {
    rmSync(probe, { force: true });
  }
}

function readMark(path: string): string | undefined {
  return attempt(() => readFileSync(path, 'utf8'));
}
