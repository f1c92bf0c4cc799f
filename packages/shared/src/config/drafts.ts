import { createKeyedMutex } from '../utils/keyed-mutex.ts';
import { isDraftAttachmentRef, normalizeDraftAttachment } from './drafts/checks.ts';
import { DraftFiles } from './drafts/files.ts';
import type { DraftAttachmentRef, SessionDraft } from './types.ts';

export {
  isDraftAttachmentContent,
  isDraftAttachmentRef,
  isSessionDraft,
  normalizeDraftAttachment,
} from './drafts/checks.ts';
export { mergeAttachments, pathsOf } from './drafts/merge-attachments.ts';

const files = new DraftFiles();
const inTurn = createKeyedMutex();
const closed = new Set<string>();
let drafts = new Map<string, SessionDraft>();
/** Both count changes; while they differ, the memory is ahead of the disk. */
let changed = 0;
let written = 0;

export function getSessionDraft(sessionId: string): SessionDraft | null {
  return currentDrafts().get(sessionId) ?? null;
}

export function getAllSessionDrafts(): Record<string, SessionDraft> {
  return Object.fromEntries(currentDrafts());
}

/** Whether two states of a draft differ in their text only. */
export function haveSameAttachments(a: SessionDraft | null, b: SessionDraft | null): boolean {
  const [refs, others] = [a?.attachments ?? [], b?.attachments ?? []];
  return refs.length === others.length && refs.every((ref, index) => ref === others[index]);
}

/**
 * Readers see it at once; settles when it is on disk. An empty draft removes the session's entry. What was pasted needs
 * its content only once: named without it, it stays as it is.
 */
export async function setSessionDraft(
  sessionId: string,
  { text, attachments: given = [] }: SessionDraft,
): Promise<void> {
  const stored = getSessionDraft(sessionId)?.attachments ?? [];
  const attachments = given.flatMap((ref) => completeAttachment(ref, stored) ?? []);
  if (!text && attachments.length === 0) return deleteSessionDraft(sessionId);
  currentDrafts().set(sessionId, { text, ...(attachments.length > 0 && { attachments }) });
  changed++;
  await flushDrafts();
}

function completeAttachment(
  given: DraftAttachmentRef,
  stored: readonly DraftAttachmentRef[],
): DraftAttachmentRef | undefined {
  const known = !given.content && stored.find(({ path, name }) => path === given.path && name === given.name);
  if (known) return known;
  const ref: unknown = normalizeDraftAttachment(given);
  return isDraftAttachmentRef(ref) ? ref : undefined;
}

export async function deleteSessionDraft(sessionId: string): Promise<void> {
  if (currentDrafts().delete(sessionId)) changed++;
  await flushDrafts();
}

/** For a session that is deleted: what was written in it goes with it. */
export function closeSessionDraft(sessionId: string): Promise<void> {
  closed.add(sessionId);
  return deleteSessionDraft(sessionId);
}

/** For a session that comes, or comes back. */
export const openSessionDraft = (sessionId: string): void => void closed.delete(sessionId);

/** A window may still be writing in a deleted session; its draft would come back, and stay for ever. */
export const isSessionDraftClosed = (sessionId: string): boolean => closed.has(sessionId);

/** Changes that come during a write share the next one. */
export function flushDrafts(): Promise<void> {
  return inTurn('drafts', async () => {
    const state = changed;
    if (state === written) return;
    await files.write(new Map(drafts));
    written = state;
  });
}

function currentDrafts(): Map<string, SessionDraft> {
  if (changed === written && files.hasChanged()) drafts = files.read();
  return drafts;
}
