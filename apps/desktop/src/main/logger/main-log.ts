import { homedir } from 'node:os';
import { join } from 'node:path';
import type { Logger } from '@velto/server-core/platform/types';
import { isDebugMode, isVerbose } from './debug-mode.ts';
import { LogFile } from './log-file.ts';
import { normalizeLogValue } from './normalize.ts';

type Level = 'error' | 'warn' | 'info' | 'debug';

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

function write(level: Level, scope: string | undefined, values: unknown[]): void {
  if (!file) return;
  const timestamp = new Date().toISOString();
  const message = values.map((value) => normalizeLogValue(value));
  try {
    file.append(JSON.stringify({ timestamp, level, scope, message }));
  } catch {
    // A full disk must not fail the operation that only wanted to log.
  }
  if (isVerbose || level === 'error') {
    const line = `${timestamp} ${level.toUpperCase().padEnd(5)} [${scope ?? ''}] ${message.map(textOf).join(' ')}\n`;
    process.stderr.write(line);
  }
}

function textOf(value: unknown): string {
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}

function createScope(scope?: string): Logger {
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
