import { existsSync } from 'node:fs';
import { quote, tell } from '../../../i18n/say.ts';
import { describeAway } from '../../../utils/disk/workspace-presence.ts';
import { ERROR_DEFINITIONS, parseError, type TypedError } from '../../errors.ts';

interface SpawnFailure {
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
  const lines = [message, ...(stderr && !message.includes(stderr) ? [stderr] : [])];
  const error = { details: lines.map((line) => quote(line)), originalError: message };
  if (isSpawnEnoent({ code, syscall, message, stderr })) {
    // The same failure has two causes; only the folder can be looked at.
    if (existsSync(cwd)) return tell({ code: 'sdk_binary_missing', ...ERROR_DEFINITIONS.sdk_binary_missing, ...error });
    // The workspace's own folder is the last that is tried, and a branch without its source is noticed before.
    return tell({ code: 'sdk_cwd_missing', ...ERROR_DEFINITIONS.unknown_error, message: describeAway(cwd), ...error });
  }
  const typed = parseError(new Error([message, stderr].filter(Boolean).join('\n')), {});
  return { ...typed, ...tell(error) };
}
