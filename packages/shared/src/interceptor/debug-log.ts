import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { redactSecrets } from '../utils/redact-secrets.ts';

// The home folder, whatever the configuration folder is: agent subprocesses of every installation write here.
const LOG_DIR = join(homedir(), '.velto', 'logs');
export const LOG_FILE: string = join(LOG_DIR, 'interceptor.log');
const MAX_LOG_AGE_MS = 24 * 60 * 60_000;

const isPackaged = process.env.VELTO_IS_PACKAGED === 'true';
/** Requests hold whole conversations, so an installed application never writes them down. */
export const DEBUG: boolean = !isPackaged && (process.argv.includes('--debug') || process.env.VELTO_DEBUG === '1');

try {
  mkdirSync(LOG_DIR, { recursive: true });
  if (Date.now() - statSync(LOG_FILE).mtimeMs > MAX_LOG_AGE_MS) renameSync(LOG_FILE, `${LOG_FILE}.prev`);
} catch {
  // No log yet, or no folder for one.
}

export function debugLog(...values: unknown[]): void {
  if (!DEBUG) return;
  try {
    const line = `${new Date().toISOString()} [interceptor] ${values.map(printValue).join(' ')}\n`;
    appendFileSync(LOG_FILE, redactSecrets(line), { mode: 0o600 });
  } catch {
    // A full disk must not fail a model request.
  }
}

export function printValue(value: unknown): string {
  if (value instanceof Error) return String(value);
  if (typeof value !== 'object') return String(value);
  try {
    return JSON.stringify(value);
  } catch (error) {
    return `[CYCLIC STRUCTURE, keys: ${Object.keys(value ?? {}).join(', ')}] (error: ${String(error)})`;
  }
}
