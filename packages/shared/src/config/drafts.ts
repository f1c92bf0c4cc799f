import { createKeyedMutex } from '../utils/keyed-mutex.ts';
import { normalizeDraftAttachment } from './drafts/checks.ts';
import { DraftFiles } from './drafts/files.ts';
import type { SessionDraft } from './types.ts';

export {
  isDraftAttachmentContent,
  isDraftAttachmentRef,
  isSessionDraft,
  normalizeDraftAttachment,
} from './drafts/checks.ts';

const files = new DraftFiles();
const inTurn = createKeyedMutex();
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

/** Readers see it at once; settles when it is on disk. An empty draft removes the session's entry. */
export async function setSessionDraft(sessionId: string, { text, attachments = [] }: SessionDraft): Promise<void> {
  if (!text && attachments.length === 0) return deleteSessionDraft(sessionId);
  const draft: SessionDraft = { text };
  if (attachments.length > 0) draft.attachments = attachments.map(normalizeDraftAttachment);
  currentDrafts().set(sessionId, draft);
  changed++;
  await flushDrafts();
}

export async function deleteSessionDraft(sessionId: string): Promise<void> {
  if (currentDrafts().delete(sessionId)) changed++;
  await flushDrafts();
}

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
