/*
 * Keeps a record in a session's header that tells which accepted plan is still to be carried out
 * and how far it has got: waiting for compaction, compacted, dispatched, then cleared. Each change
 * first lets the persistence queue finish with the session, reads the header from disk and passes
 * the new record to saveSessionChanges. The getter reads at once, so it can miss what is still
 * queued.
 */
import { attempt } from '@velto/core/attempt';
import { readHeaderLine } from '../format/jsonl.ts';
import { saveSessionChanges } from './metadata-update.ts';
import { getSessionFilePath } from '../paths.ts';
import { sessionPersistenceQueue } from '../persistence-queue.ts';
import type { PendingPlanExecution, SessionHeader } from '../types.ts';

/** Notes an accepted plan that is carried out once the conversation has been compacted, also after a restart. */
export async function setPendingPlanExecution(
  root: string,
  sessionId: string,
  planPath: string,
  draftInputSnapshot: string,
): Promise<void> {
  if (!(await readSavedHeader(root, sessionId))) return;
  const record = { planPath, draftInputSnapshot, awaitingCompaction: true, executionDispatched: false };
  await saveSessionChanges(root, sessionId, { pendingPlanExecution: record });
}

export function markCompactionComplete(root: string, sessionId: string): Promise<void> {
  return changeRecord(root, sessionId, { awaitingCompaction: false });
}

export function markPendingPlanExecutionDispatched(root: string, sessionId: string): Promise<void> {
  return changeRecord(root, sessionId, { executionDispatched: true });
}

export async function clearPendingPlanExecution(root: string, sessionId: string): Promise<void> {
  if (!(await readSavedHeader(root, sessionId))) return;
  await saveSessionChanges(root, sessionId, { pendingPlanExecution: undefined });
}

export function getPendingPlanExecution(root: string, sessionId: string): Required<PendingPlanExecution> | undefined {
  const record = readHeader(root, sessionId)?.pendingPlanExecution;
  // A record without the flag counts as not dispatched.
  return record && { ...record, executionDispatched: record.executionDispatched === true };
}

/**
 * Lays the change over the stored record, so the plan path and draft stay. Without a record it
 * does nothing: a late mark can't bring back a cleared plan.
 */
async function changeRecord(root: string, sessionId: string, change: Partial<PendingPlanExecution>): Promise<void> {
  const record = (await readSavedHeader(root, sessionId))?.pendingPlanExecution;
  if (record) await saveSessionChanges(root, sessionId, { pendingPlanExecution: { ...record, ...change } });
}

/** The header with everything that still waited to be written. */
async function readSavedHeader(root: string, sessionId: string): Promise<SessionHeader | undefined> {
  // A new snapshot may be queued while a flush is awaited, hence the loop. A failed write ends it
  // too.
  while (sessionPersistenceQueue.isBusy(root, sessionId)) await sessionPersistenceQueue.flush(sessionId);
  return readHeader(root, sessionId);
}

function readHeader(root: string, sessionId: string): SessionHeader | undefined {
  return attempt(() => readHeaderLine(getSessionFilePath(root, sessionId)).header);
}
