import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { debugLog } from './debug-log.ts';
import { replaceFile } from './replace-file.ts';
import { redactSecrets } from '../utils/redact-secrets.ts';

/** The last API error of a session, kept in its folder until the host takes it. */
export interface StoredApiError {
  status: number;
  statusText: string;
  message: string;
  timestamp: number;
}

const MAX_ERROR_AGE_MS = 5 * 60_000;
const ownFolder = process.env.VELTO_SESSION_DIR || undefined;
const fileOf = (folder: string) => join(folder, 'api-error.json');

/** An agent without a session keeps no error: the host would not know whose it is. */
export function setStoredError(error: StoredApiError, folder: string | undefined = ownFolder): void {
  if (!folder) return;
  try {
    // Services repeat a refused key in their answer.
    const message = redactSecrets(error.message);
    replaceFile(fileOf(folder), JSON.stringify({ ...error, message, statusText: redactSecrets(error.statusText) }));
  } catch (failure) {
    debugLog('[setStoredError] Failed:', failure);
  }
}

/** Takes the stored error: a second call finds none. */
export function getStoredError(folder: string | undefined = ownFolder): StoredApiError | undefined {
  if (!folder) return undefined;
  const path = fileOf(folder);
  let error: StoredApiError;
  try {
    error = JSON.parse(readFileSync(path, 'utf8')) as StoredApiError;
  } catch {
    return undefined;
  }
  try {
    rmSync(path);
    debugLog('[getStoredError] Popped error file');
  } catch {
    // Another reader was faster, or the folder is read-only: the error still is what it is.
  }
  return error;
}

export function getLastApiError(folder?: string): StoredApiError | undefined {
  const error = getStoredError(folder);
  if (!error) return undefined;
  const age = Date.now() - error.timestamp;
  if (age < MAX_ERROR_AGE_MS) {
    debugLog(`[getLastApiError] Found error (age ${age}ms): ${error.status}`);
    return error;
  }
  debugLog(`[getLastApiError] Error too old (${age}ms > ${MAX_ERROR_AGE_MS}ms)`);
  return undefined;
}
