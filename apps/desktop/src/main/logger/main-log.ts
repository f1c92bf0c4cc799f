import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Logger } from '@velto/server-core/platform/types';
import { redactSecrets } from '@velto/shared/utils/redact-secrets';
import { safeStringify } from '@velto/shared/utils/debug';
import { isDebugMode, isVerbose } from './debug-mode.ts';
import { LogFile } from './log-file.ts';
import { normalizeLogValue } from './normalize.ts';

type Level = 'error' | 'warn' | 'info' | 'debug';

interface Entry {
  timestamp: string;
  level: Level;
  scope?: string;
  message: unknown[];
}

const MAIN_LOG_MAX_BYTES = 5 * 1024 * 1024;

function logFolder(): string {
  const home = homedir();
  if (process.platform === 'darwin') return join(home, 'Library', 'Logs', 'Velto');
  if (process.platform === 'win32') return join(process.env['APPDATA'] || home, 'Velto', 'logs');
  return join(process.env['XDG_STATE_HOME'] || join(home, '.local', 'state'), 'velto');
}

const file = isDebugMode ? new LogFile(join(logFolder(), 'main.log'), MAIN_LOG_MAX_BYTES) : undefined;

export function getLogFilePath(): string | undefined {
  return file?.path;
}

/** Logs in the main process's name or, with a scope of theirs, for windows. Never throws, whatever is logged. */
export function createScope(scope?: string): Logger {
  const at =
    (level: Level) =>
    (...values: unknown[]) =>
      write(level, scope, values);
  return { error: at('error'), warn: at('warn'), info: at('info'), debug: at('debug') };
}

export const unscopedLog = createScope();
export const mainLog = createScope('main');
export const sessionLog = createScope('session');
export const handlerLog = createScope('handler');
export const windowLog = createScope('window');
export const agentLog = createScope('agent');
export const searchLog = createScope('search');

/** For lines that are on the console already. */
export function writeToMainLogFile(line: string): void {
  append({ timestamp: new Date().toISOString(), level: 'info', message: [line] });
}

function write(level: Level, scope: string | undefined, values: unknown[]): void {
  if (!file) return;
  try {
    const message = values.map((value) => normalizeLogValue(value));
    const entry = { timestamp: new Date().toISOString(), level, ...(scope && { scope }), message };
    append(entry);
    // Whoever starts the application from a terminal reads there what went wrong, not what it was careful about.
    if (isVerbose || level === 'error') process.stderr.write(formatConsoleLine(entry));
  } catch {
    // A value whose fields can't be read must not fail the operation that only wanted to log it.
  }
}

function append(entry: Entry): void {
  try {
    file?.append(safeStringify(entry));
  } catch {
    // Nor must a full disk.
  }
}

export function formatConsoleLine({ timestamp, level, scope, message }: Entry): string {
  const values = message.map((value) => (typeof value === 'object' ? safeStringify(value) : String(value)));
  return `${timestamp} ${level.toUpperCase().padEnd(5)} ${scope ? `[${scope}]` : ''} ${redactSecrets(values.join(' '))}\n`;
}
