import { homedir } from 'node:os';
import { join } from 'node:path';
import { safeStringify } from '@velto/shared/utils/debug';
import { isDebugMode } from './debug-mode.ts';
import { LogFile } from './log-file.ts';
import { mainLog } from './main-log.ts';
import { normalizeLogValue } from './normalize.ts';

export type DedicatedLevel = 'info' | 'warn' | 'error';
type Entry = Record<string, unknown>;

/** A log of one subject that is written in every mode, beside the user's own files. */
export class DedicatedLog {
  readonly #scope: string;
  readonly #file: LogFile;

  constructor(scope: string, maxBytes: number) {
    this.#scope = scope;
    const path = join(homedir(), '.velto', 'logs', `${scope}.log`);
    this.#file = new LogFile(path, maxBytes, (error) =>
      mainLog.warn(`[${scope}] failed to rotate dedicated log file`, normalizeLogValue(error)),
    );
  }

  get path(): string {
    return this.#file.path;
  }

  /** Never throws. A later field of the same name keeps its first place and takes the later value. */
  write(level: DedicatedLevel, fields: Entry, message: string): void {
    const entry = { timestamp: new Date().toISOString(), level, scope: this.#scope, ...fields, message };
    try {
      this.#file.append(safeStringify(entry));
    } catch (error) {
      const details = { error: normalizeLogValue(error), attemptedEntry: entry };
      mainLog.warn(`[${this.#scope}] failed to write dedicated log entry`, details);
    }
    if (level !== 'info' || isDebugMode) mainLog[level](`[${this.#scope}]`, message, entry);
  }
}

export const AUTO_UPDATE_LOG_MAX_BYTES = 2 * 1024 * 1024;

const updates = new DedicatedLog('auto-update', AUTO_UPDATE_LOG_MAX_BYTES);

const at = (level: DedicatedLevel) => (message: string, meta?: unknown) =>
  updates.write(level, meta === undefined ? {} : { meta: normalizeLogValue(meta) }, message);

export const autoUpdateLog = { info: at('info'), warn: at('warn'), error: at('error') };
export const getAutoUpdateLogFilePath = (): string => updates.path;
