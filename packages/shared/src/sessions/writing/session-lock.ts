import { closeSync, openSync, readFileSync, rmSync, statSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

/**
 * Two processes (a second server, a command-line tool) may save the same session at once. Between reading the header on
 * disk and renaming the new file over it, neither may see the other's half-done work, so that time is covered by a lock
 * file that names its process. The hidden name keeps it out of listings and bundles.
 */
const LOCK_NAME = '.session.lock';
/** No save takes this long; its process hangs, or its number went to another program after a crash. */
const STALE_AFTER_MS = 15_000;
const RETRY_MS = 10;

const held = new Set<string>();

/** Resolves to the function that gives the lock back. */
export async function lockSession(sessionDir: string): Promise<() => void> {
  const path = join(sessionDir, LOCK_NAME);
  while (!tryLock(path)) {
    if (isStale(path)) rmSync(path, { force: true });
    else await delay(RETRY_MS);
  }
  held.add(path);
  return () => {
    held.delete(path);
    rmSync(path, { force: true });
  };
}

/** True while any process saves the session. */
export function isSessionLocked(sessionDir: string): boolean {
  const path = join(sessionDir, LOCK_NAME);
  return held.has(path) || (statSync(path, { throwIfNoEntry: false }) !== undefined && !isStale(path));
}

function tryLock(path: string): boolean {
  let file: number;
  try {
    file = openSync(path, 'wx');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  }
  try {
    writeSync(file, String(process.pid));
  } finally {
    closeSync(file);
  }
  return true;
}

function isStale(path: string): boolean {
  try {
    const age = Date.now() - statSync(path).mtimeMs;
    if (age > STALE_AFTER_MS) return true;
    const owner = Number(readFileSync(path, 'utf8'));
    // Empty: its process is between creating the file and writing its number.
    if (!owner) return age > 1000;
    return owner === process.pid ? !held.has(path) : !isAlive(owner);
  } catch {
    // Given back in the meantime.
    return false;
  }
}

function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
