/*
 * Looks for the newest API error in the debug log of one session, which lies under the user's home
 * folder. It tries a few times with short pauses, reads the last lines backwards and takes the
 * first that holds an error with a message. Whatever goes wrong on the way ends in null, not in an
 * exception.
 */
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { ActualApiError } from './error-mapper.ts';

const ATTEMPTS = 3;
const PAUSE_MS = 50;
const LAST_LINES = 50;

/** Finds the API's own error in the executable's log, which may be a moment behind. */
export async function parseApiErrorFromDebugLog(sessionId: string | null): Promise<ActualApiError | null> {
  if (!sessionId) return null;
  const path = join(homedir(), '.claude', 'debug', `${sessionId}.txt`);
  // The loop has no condition, as the return ends it: three attempts with two pauses wait 100 ms
  // at most.
  for (let attempt = 1; ; attempt++) {
    const found = readLastError(path);
    if (found || attempt === ATTEMPTS) return found;
    await wait(PAUSE_MS);
  }
}

function readLastError(path: string): ActualApiError | null {
  if (!existsSync(path)) return null;
  try {
    const lines = readFileSync(path, 'utf8').split(/\r?\n/).slice(-LAST_LINES).reverse();
    for (const line of lines) {
      const error = errorOfLine(line);
      if (error) return error;
    }
  } catch {
    // The log may just be rotated.
  }
  return null;
}

function errorOfLine(line: string): ActualApiError | null {
  const marker = line.indexOf('[ERROR]');
  const start = marker < 0 ? -1 : line.indexOf('{', marker);
  if (start < 0) return null;
  try {
    // Text around the JSON is cut off. Without a closing brace the slice is empty, so parsing
    // throws and the line counts as no error.
    const record = JSON.parse(line.slice(start, line.lastIndexOf('}') + 1)) as {
      error?: { type?: string; message?: string };
      request_id?: string;
    };
    const { type, message } = record.error ?? {};
    if (!message) return null;
    return { errorType: type ?? 'error', message, ...(record.request_id ? { requestId: record.request_id } : {}) };
  } catch {
    return null;
  }
}
