import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import type { CommandLine } from './run-child.ts';

export interface IsolationResult extends CommandLine {
  status: 'enforced' | 'unavailable';
  backend: 'sandbox-exec' | 'unshare' | 'bwrap' | 'none';
}

export const notIsolated = (command: string, args: string[]): IsolationResult => ({
  status: 'unavailable',
  backend: 'none',
  command,
  args,
});

/** Such a program can't start behind walls: it takes root's rights to set up some of its own. */
export const isSnap = (name: string): boolean => existsSync(`/snap/bin/${name}`);

const PROBE_TIMEOUT_MS = 10_000;
/** The user may install what is missing, but not each line of a shell need wait for another try. */
const RETRY_AFTER_MS = 10_000;
const working = new Set<string>();
const failedAt = new Map<string, number>();

/** Tries a wrapper out, since an installed one may still be forbidden by the kernel. */
export function canRun(command: string, args: string[]): boolean {
  const key = JSON.stringify([process.env.PATH, command, args]);
  if (working.has(key)) return true;
  if (performance.now() - (failedAt.get(key) ?? -Infinity) < RETRY_AFTER_MS) return false;
  const { status } = spawnSync(command, args, { stdio: 'ignore', timeout: PROBE_TIMEOUT_MS });
  if (status === 0) working.add(key);
  else failedAt.set(key, performance.now());
  return status === 0;
}

/** For machines on which the file system's wrapper can't cut the network off as well. It takes root's rights. */
export function applyNetworkIsolation(command: string, args: string[]): IsolationResult {
  if (process.platform !== 'linux' || !canRun('unshare', ['-n', 'true'])) return notIsolated(command, args);
  return { status: 'enforced', backend: 'unshare', command: 'unshare', args: ['-n', '--', command, ...args] };
}
