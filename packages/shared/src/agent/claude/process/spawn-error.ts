import { existsSync } from 'node:fs';
import { ERROR_DEFINITIONS, parseError, type TypedError } from '../../errors.ts';

export interface SpawnFailure {
  code?: string;
  syscall?: string;
  message: string;
  stderr: string;
}

const NOT_FOUND = /Claude Code .*(?:native binary|executable).* not found at\s+\S.*$/m;

/** Whether a backend didn't start because its program isn't there. */
export function isSpawnEnoent({ code, syscall, message, stderr }: SpawnFailure): boolean {
  if (code === 'ENOENT' && syscall?.startsWith('spawn')) return true;
  return /\bspawn\b[\s\S]*ENOENT/.test(message) || /\bspawn\b[\s\S]*ENOENT/.test(stderr) || NOT_FOUND.test(message);
}

/** Says why a process ended without an answer. */
export function processError(failure: Error | undefined, stderr: string, cwd: string): TypedError {
  const { code, syscall } = (failure ?? {}) as NodeJS.ErrnoException;
  const message = failure?.message ?? 'Claude Code ended without an answer';
  const details = [message, ...(stderr && !message.includes(stderr) ? [stderr] : [])];
  if (isSpawnEnoent({ code, syscall, message, stderr })) {
    // The same failure has two causes; only the folder can be looked at.
    const known = existsSync(cwd) ? 'sdk_binary_missing' : 'sdk_cwd_missing';
    return { code: known, ...ERROR_DEFINITIONS[known], details, originalError: message };
  }
  const typed = parseError(new Error([message, stderr].filter(Boolean).join('\n')), {});
  return { ...typed, details, originalError: message };
}
