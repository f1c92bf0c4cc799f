import { spawnSync } from 'node:child_process';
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

const PROBE_TIMEOUT_MS = 10_000;
const working = new Set<string>();

/**
 * Tries a wrapper out, since an installed one may still be forbidden by the kernel. Only a yes is remembered: the user
 * may install what is missing.
 */
export function canRun(command: string, args: string[]): boolean {
  const key = JSON.stringify([process.env.PATH, command, args]);
  if (working.has(key)) return true;
  if (spawnSync(command, args, { stdio: 'ignore', timeout: PROBE_TIMEOUT_MS }).status !== 0) return false;
  working.add(key);
  return true;
}
