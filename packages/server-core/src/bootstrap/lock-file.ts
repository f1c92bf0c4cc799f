import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { credentialsDir, credentialsFile } from '@velto/shared/credentials/secure-storage';
import { atomicWriteFileSync, keepToOwner } from '@velto/shared/utils/disk/files';
import { linkFile } from '@velto/shared/utils/disk/link-file';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { isProcessAlive } from '@velto/shared/utils/process-alive';
import type { Logger } from '../platform/types.ts';
import { linuxProcessIdentity, startOf } from './process-identity.ts';

/** Keeps two servers from working on one configuration folder at once. */
export interface ServerLockInfo {
  pid: number;
  startedAt: number;
  host?: string;
  port?: number;
}

/** Clocks and boot times are only exact to some seconds. */
const BOOT_TIME_TOLERANCE_MS = 5_000;

export const lockFile = (): string => join(CONFIG_DIR, '.server.lock');

/** Tells the lock's holder from a later process with its number, which is common where a container starts again. */
const holderFile = () => join(CONFIG_DIR, '.server.holder');

/** Also reads the older form, which held only the process id. */
export function parseLockContent(raw: string): ServerLockInfo | undefined {
  const text = raw.trim();
  if (text.startsWith('{')) {
    try {
      const { pid, startedAt, port, host } = JSON.parse(text) as Record<string, unknown>;
      if (typeof pid === 'number') {
        return {
          pid,
          startedAt: typeof startedAt === 'number' ? startedAt : 0,
          ...(typeof host === 'string' ? { host } : {}),
          ...(typeof port === 'number' ? { port } : {}),
        };
      }
    } catch {
      // No JSON after all; the older form is tried.
    }
  }
  const pid = Number.parseInt(text, 10);
  return Number.isNaN(pid) ? undefined : { pid, startedAt: 0 };
}

/** A lock without a time proves nothing and so counts as one of this boot. */
const isLockFromPreviousBoot = (startedAt: number) =>
  startedAt > 0 && startedAt < Date.now() - uptime() * 1000 - BOOT_TIME_TOLERANCE_MS;

function noteHolder(startedAt: number): void {
  const identity = linuxProcessIdentity(process.pid);
  try {
    if (identity) atomicWriteFileSync(holderFile(), `${startedAt} ${identity}`, { mode: 0o600 });
  } catch {
    // The number alone tells as well, as long as no other process gets it.
  }
}

/** Undefined when nothing tells. */
function isStillHolder({ pid, startedAt }: ServerLockInfo): boolean | undefined {
  if (process.platform !== 'linux') {
    const start = startedAt > 0 ? startOf(pid) : undefined;
    return start === undefined ? undefined : start < startedAt + BOOT_TIME_TOLERANCE_MS;
  }
  try {
    const noted = readFileSync(holderFile(), 'utf8');
    return noted.startsWith(`${startedAt} `) ? noted === `${startedAt} ${linuxProcessIdentity(pid)}` : undefined;
  } catch {
    return undefined;
  }
}

/** Why the lock in place may be taken over; throws when its server still runs. */
function staleReason(raw: string): string {
  const lock = parseLockContent(raw);
  if (!lock) return 'Could not parse lock file, overwriting';
  const { pid, startedAt } = lock;
  if (pid === process.pid) {
    return `Lock file holds current PID ${pid} (stale from previous container lifecycle), overwriting`;
  }
  if (!isProcessAlive(pid)) return `Stale lock file found (PID ${pid}), overwriting`;
  const isHolder = isStillHolder(lock);
  if (isHolder === false) return `Lock PID ${pid} is another process by now, overwriting`;
  // A clock that was set while the server ran only looks like another boot.
  if (!isHolder && isLockFromPreviousBoot(startedAt)) {
    return `Lock PID ${pid} is alive but lock predates current boot (stale due to PID reuse), overwriting`;
  }
  throw new Error(
    `Another server instance is already running (PID ${pid}). If this is stale, delete ${lockFile()} and retry. ` +
      'To run a parallel instance (e.g. for dev), set VELTO_CONFIG_DIR to a different path.',
  );
}

/**
 * The file appears whole or not at all: it is written under another name and linked, which fails when the lock exists.
 * Only a drive without links shows it empty for a moment.
 */
function tryTake(content: string): boolean {
  const draft = `${lockFile()}.${process.pid}`;
  writeFileSync(draft, content, { mode: 0o600 });
  try {
    linkFile(draft, lockFile());
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
    throw error;
  } finally {
    rmSync(draft, { force: true });
  }
}

function readLock(): string | undefined {
  try {
    return readFileSync(lockFile(), 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

/** A busy machine can leave it so for seconds, and who took it over would be a second server. */
const FILLING_MS = 10_000;

/** Whether another server has just made the lock, and is about to fill it. */
function isBeingFilled(raw: string): boolean {
  const madeAt = statSync(lockFile(), { throwIfNoEntry: false })?.mtimeMs ?? 0;
  return raw === '' && Math.abs(Date.now() - madeAt) < FILLING_MS;
}

/**
 * Other users of the machine stay out of the folder, and so out of all that lies in it, whose own rights stay: scripts
 * must be able to run. The secrets lie in the home folder also when the configuration is elsewhere.
 */
function makePrivate(): void {
  mkdirSync(CONFIG_DIR, { recursive: true, mode: 0o700 });
  keepToOwner(CONFIG_DIR, 0o700);
  keepToOwner(credentialsDir(), 0o700);
  keepToOwner(credentialsFile(), 0o600);
}

export function acquireServerLock(logger: Pick<Logger, 'warn'>): void {
  makePrivate();
  const startedAt = Date.now();
  const content = JSON.stringify({ pid: process.pid, startedAt });
  while (!tryTake(content)) {
    const raw = readLock();
    if (raw === undefined || isBeingFilled(raw)) {
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10);
      continue;
    }
    logger.warn(`[bootstrap] ${staleReason(raw)}`);
    // Another server may have taken the stale lock over in this moment; that one must stay.
    if (readLock() === raw) rmSync(lockFile(), { force: true });
  }
  noteHolder(startedAt);
  process.once('exit', releaseServerLock);
}

function ownLock(): ServerLockInfo | undefined {
  const raw = readLock();
  const lock = raw === undefined ? undefined : parseLockContent(raw);
  return lock?.pid === process.pid ? lock : undefined;
}

/** Lets other programs find the running server. Never fails. */
export function recordServerAddress(host: string, port: number): void {
  try {
    const lock = ownLock();
    if (lock) atomicWriteFileSync(lockFile(), JSON.stringify({ pid: lock.pid, startedAt: lock.startedAt, host, port }));
  } catch {
    // The server runs all the same.
  }
}

/** Leaves a lock that another process holds. Never fails. */
export function releaseServerLock(): void {
  try {
    if (!ownLock()) return;
    rmSync(holderFile(), { force: true });
    rmSync(lockFile(), { force: true });
  } catch {
    // The next server finds it stale.
  }
}
