import { existsSync, statSync, utimesSync } from 'node:fs';
import { join, sep } from 'node:path';
import { getWorkspaceSessionsPath } from '../workspaces/paths.ts';
import { hideNewChat, makeSessionsFolder } from '../workspaces/git-ignore.ts';
import { readEntries } from '../utils/disk/entries.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { requireWorkspacePresent } from '../utils/disk/workspace-presence.ts';
import { generateUniqueSessionId, sanitizeSessionId } from './ids.ts';

export { validateSessionId } from './ids.ts';

export const SESSION_SUBFOLDERS = ['plans', 'attachments', 'long_responses', 'data', 'downloads'] as const;

/**
 * Modification time of a plans folder that never held anything. Every system moves it on with the first file, so a
 * listing of thousands of sessions looks into few of these folders.
 */
const NEVER_USED_MS = 0;

/**
 * The session engine tells live sessions of all workspaces apart by their ids alone, and with some twenty thousand
 * names for a day, two workspaces would share one before long.
 */
const seenIds = new Set<string>();

/** Folders of sessions that this process has made: whoever makes one lists it, once it is complete. */
const made = new Set<string>();

export const isMadeHere = (root: string, sessionId: string): boolean => made.has(getSessionPath(root, sessionId));

/** Once the folder has gone, another computer may put it back. */
export const forgetMaking = (root: string, sessionId: string): boolean => made.delete(getSessionPath(root, sessionId));

export function ensureSessionsDir(root: string): string {
  requireWorkspacePresent(root);
  return makeSessionsFolder(root);
}

/** A list asks for thousands of paths in one workspace, and joining looks at every character. */
let lastWorkspace: { root: string; sessionsFolder: string } | undefined;

export function getSessionPath(root: string, sessionId: string): string {
  if (lastWorkspace?.root !== root) lastWorkspace = { root, sessionsFolder: getWorkspaceSessionsPath(root) };
  return `${lastWorkspace.sessionsFolder}${sep}${sanitizeSessionId(sessionId)}`;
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
  ensureSessionsDir(root);
  const folder = getSessionPath(root, sessionId);
  if (!existsSync(folder)) made.add(folder);
  hideNewChat(folder);
  for (const name of SESSION_SUBFOLDERS) {
    const isNew = makeFolder(join(folder, name)) !== undefined;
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
  return new Set(listSessionFolders(root));
}

export function listSessionFolders(root: string): string[] {
  try {
    const entries = readEntries(getWorkspaceSessionsPath(root));
    const names = entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
    for (const name of names) seenIds.add(name);
    return names;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}

/**
 * New also among the other workspaces that this process has looked into. Only the one folder is looked for: listing ten
 * thousand for each new session holds up whoever starts many.
 */
export function generateSessionId(root: string): string {
  for (;;) {
    const id = drawSessionId();
    if (!existsSync(getSessionPath(root, id))) return id;
  }
}

/** For a workspace that was just listed. */
export function drawSessionId(): string {
  const id = generateUniqueSessionId(seenIds);
  seenIds.add(id);
  return id;
}

function ensureDir(path: string): string {
  makeFolder(path);
  return path;
}
