import { mkdirSync, readdirSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { getWorkspaceSessionsPath } from '../workspaces/paths.ts';
import { generateUniqueSessionId, sanitizeSessionId } from './ids.ts';

export { sanitizeSessionId, validateSessionId } from './ids.ts';

const SESSION_SUBFOLDERS = ['plans', 'attachments', 'long_responses', 'data', 'downloads'] as const;

/**
 * Modification time of a plans folder that never held anything. Every system moves it on with the first file, so a
 * listing of thousands of sessions looks into few of these folders.
 */
const NEVER_USED_MS = 0;

export function ensureSessionsDir(root: string): string {
  return ensureDir(getWorkspaceSessionsPath(root));
}

export function getSessionPath(root: string, sessionId: string): string {
  return join(getWorkspaceSessionsPath(root), sanitizeSessionId(sessionId));
}

export function getSessionFilePath(root: string, sessionId: string): string {
  return join(getSessionPath(root, sessionId), 'session.jsonl');
}

export function getSessionAttachmentsPath(root: string, sessionId: string): string {
  return join(getSessionPath(root, sessionId), 'attachments');
}

export function getSessionPlansPath(root: string, sessionId: string): string {
  return join(getSessionPath(root, sessionId), 'plans');
}

export function getSessionDataPath(root: string, sessionId: string): string {
  return join(getSessionPath(root, sessionId), 'data');
}

export function getSessionDownloadsPath(root: string, sessionId: string): string {
  return join(getSessionPath(root, sessionId), 'downloads');
}

export function ensureSessionDir(root: string, sessionId: string): string {
  const folder = getSessionPath(root, sessionId);
  for (const name of SESSION_SUBFOLDERS) {
    const isNew = mkdirSync(join(folder, name), { recursive: true }) !== undefined;
    if (isNew && name === 'plans') utimesSync(join(folder, name), NEVER_USED_MS, NEVER_USED_MS);
  }
  return folder;
}

/** False only when the folder can't hold any file. */
export function mayHoldPlans(plansDir: string): boolean {
  const stats = statSync(plansDir, { throwIfNoEntry: false });
  return stats !== undefined && stats.mtimeMs !== NEVER_USED_MS;
}

export function ensureAttachmentsDir(root: string, sessionId: string): string {
  return ensureDir(getSessionAttachmentsPath(root, sessionId));
}

/** Every folder name counts, with or without a session file: a new session must not move into someone's leftovers. */
export function getExistingSessionIds(root: string): Set<string> {
  const ids = new Set<string>();
  for (const entry of readSessionEntries(root)) if (entry.isDirectory()) ids.add(entry.name);
  return ids;
}

export function generateSessionId(root: string): string {
  return generateUniqueSessionId(getExistingSessionIds(root));
}

function readSessionEntries(root: string) {
  try {
    return readdirSync(getWorkspaceSessionsPath(root), { withFileTypes: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

function ensureDir(path: string): string {
  mkdirSync(path, { recursive: true });
  return path;
}
