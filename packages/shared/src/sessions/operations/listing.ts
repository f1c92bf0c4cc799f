import { existsSync, rmSync } from 'node:fs';
import { sep } from 'node:path';
import { getStatusCategory, validateSessionStatus } from '../../statuses/store.ts';
import type { StatusCategory } from '../../statuses/types.ts';
import { debug } from '../../utils/debug.ts';
import { expandPath } from '../../utils/paths.ts';
import { createPauses } from '../../utils/pauses.ts';
import { perf } from '../../utils/perf.ts';
import { getWorkspaceSessionsPath } from '../../workspaces/paths.ts';
import { isRecordOurs } from '../../workspaces/records.ts';
import { getStoredStatus } from '../format/header.ts';
import { sanitizeSessionId } from '../ids.ts';
import { readHeaderLine } from '../format/jsonl.ts';
import { followWorkspace } from '../format/portable-path.ts';
import { getSessionPath, listSessionFolders } from '../paths.ts';
import { countPlanFiles } from '../plans/plans.ts';
import type { SessionHeader, SessionMetadata } from '../types.ts';
import { headerOfUnreadable, recoverSession } from '../writing/recovery.ts';
import { finishDeletion } from '../writing/remove-session.ts';
import { isSessionLocked } from '../writing/session-writer.ts';

type CheckStatus = (status: string | undefined) => string;

const lastWrittenFirst = (a: SessionMetadata, b: SessionMetadata) => (b.lastUsedAt ?? 0) - (a.lastUsedAt ?? 0);

/** The sessions of a workspace, the last written first. Reads their headers only. */
export function listSessions(root: string): SessionMetadata[] {
  const span = perf.span('session.listSessions');
  const names = listSessionFolders(root);
  span.mark('readdir');
  const sessions = names.flatMap(createReader(root));
  span.mark('parsed');
  span.setMetadata('count', sessions.length);
  sessions.sort(lastWrittenFirst);
  span.end();
  return sessions;
}

/** The same list, while the process goes on answering: ten thousand headers take half a second. */
export async function listSessionsInSlices(root: string): Promise<SessionMetadata[]> {
  const sessions: SessionMetadata[] = [];
  await visitSessions(root, (session) => sessions.push(session));
  return sessions.toSorted(lastWrittenFirst);
}

async function visitSessions(root: string, visit: (session: SessionMetadata) => void): Promise<void> {
  const pause = createPauses();
  const read = createReader(root);
  for (const name of listSessionFolders(root)) {
    await pause();
    const session = read(name);
    if ('id' in session) visit(session);
  }
}

/**
 * Starts a change of each session that needs one, while the process goes on answering. Each is asked about as soon as
 * it is read: in a list of all, the last ones would be older than what somebody has saved meanwhile.
 */
export async function changeSessions(
  root: string,
  change: (session: SessionMetadata) => Promise<unknown> | undefined,
): Promise<Promise<unknown>[]> {
  const changes: Promise<unknown>[] = [];
  await visitSessions(root, (session) => {
    const started = change(session);
    if (!started) return;
    // One can fail while others are still being read. Who waits for them hears of it.
    started.catch(() => {});
    changes.push(started);
  });
  return changes;
}

/** Gives the session in a folder, or none. */
function createReader(root: string): (name: string) => SessionMetadata | [] {
  const folder = getWorkspaceSessionsPath(root);
  const checkStatus = createStatusCheck(root);
  return (name) => {
    const header = readListedHeader(root, folder, name);
    return (header && toMetadata(header, root, `${folder}${sep}${name}`, checkStatus)) ?? [];
  };
}

/** The headers as they are stored, for who needs to know what a listing puts right. */
export function listSessionHeaders(root: string): SessionHeader[] {
  const folder = getWorkspaceSessionsPath(root);
  return listSessionFolders(root).flatMap((name) => readListedHeader(root, folder, name) ?? []);
}

export function headerToMetadata(header: SessionHeader, root: string): SessionMetadata | undefined {
  const check = (status?: string) => validateSessionStatus(root, status);
  return toMetadata({ ...header }, root, getSessionPath(root, header.id), check);
}

export function listActiveSessions(root: string): SessionMetadata[] {
  return listSessions(root).filter((session) => !session.isArchived);
}

export function listArchivedSessions(root: string): SessionMetadata[] {
  return listSessions(root).filter((session) => session.isArchived);
}

export function listFlaggedSessions(root: string): SessionMetadata[] {
  return listActiveSessions(root).filter((session) => session.isFlagged);
}

export function listCompletedSessions(root: string): SessionMetadata[] {
  return listByCategory(root, 'closed');
}

export function listInboxSessions(root: string): SessionMetadata[] {
  return listByCategory(root, 'open');
}

function listByCategory(root: string, category: StatusCategory): SessionMetadata[] {
  const getCategory = remember((status: string) => getStatusCategory(root, status));
  return listActiveSessions(root).filter((session) => getCategory(session.sessionStatus) === category);
}

function readListedHeader(root: string, sessionsFolder: string, name: string): SessionHeader | undefined {
  const folder = `${sessionsFolder}${sep}${name}`;
  const file = `${folder}${sep}session.jsonl`;
  try {
    const { header } = readHeaderLine(file);
    removeLeftover(folder, `${file}.tmp`);
    if (header.id === name || (header.id && sanitizeSessionId(header.id) === name)) return header;
    // Somebody copied the folder: under its old id, a change to the copy would land in the original.
    return sanitizeSessionId(name) === name ? { ...header, id: name } : undefined;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') {
      if (sanitizeSessionId(name) === name) finishDeletion(root, name);
      return undefined;
    }
    if (sanitizeSessionId(name) !== name || !isRecordOurs(root, 'session', name)) return undefined;
    debug('[sessions] Unreadable session file:', file, error);
    return recoverSession(root, name)?.header ?? headerOfUnreadable(root, name);
  }
}

/** What an interrupted save left behind; the temporary file of a save that still runs is under its lock. */
function removeLeftover(folder: string, temporary: string): void {
  if (!existsSync(temporary) || isSessionLocked(folder)) return;
  try {
    rmSync(temporary, { force: true });
  } catch (error) {
    debug('[sessions] Failed to remove a leftover file:', temporary, error);
  }
}

/** Changes the given header, since copying those of thousands of sessions takes longer than reading them. */
function toMetadata(
  header: SessionHeader,
  root: string,
  folder: string,
  checkStatus: CheckStatus,
): SessionMetadata | undefined {
  try {
    const metadata = header as unknown as SessionMetadata & Pick<SessionHeader, 'pendingPlanExecution'>;
    metadata.sessionStatus = checkStatus(getStoredStatus(header));
    Object.assign(metadata, followWorkspace(metadata, metadata.workspaceRootPath, root));
    metadata.workspaceRootPath = root;
    if (metadata.pendingPlanExecution) delete metadata.pendingPlanExecution;
    if (metadata.workingDirectory) metadata.workingDirectory = expandPath(metadata.workingDirectory);
    if (metadata.sdkCwd) metadata.sdkCwd = expandPath(metadata.sdkCwd);
    else if (metadata.workingDirectory) metadata.sdkCwd = metadata.workingDirectory;
    const planCount = countPlanFiles(`${folder}${sep}plans`);
    if (planCount > 0) metadata.planCount = planCount;
    return metadata;
  } catch (error) {
    debug(`[sessions] Failed to convert header to metadata for session "${header.id}" in ${root}:`, error);
    return undefined;
  }
}

/** Each check reads the status file, so one answer serves all sessions of a listing that have the status. */
function createStatusCheck(root: string): CheckStatus {
  return remember((status) => validateSessionStatus(root, status));
}

function remember<K, V>(compute: (key: K) => V): (key: K) => V {
  const known = new Map<K, V>();
  return (key) => {
    if (!known.has(key)) known.set(key, compute(key));
    return known.get(key)!;
  };
}
