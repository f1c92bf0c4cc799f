import { pathStartsWith } from '@velto/core/paths';
import { finishBeforeEnd } from '../utils/disk/unfinished-work.ts';
import { createKeyedMutex } from '../utils/keyed-mutex.ts';
import { isSameList } from '../utils/same.ts';
import { normalizeDraftAttachment } from './drafts/checks.ts';
import { DraftFiles } from './drafts/files.ts';
import { isAwaited, isEnoughNamed, isSameFile, nameOnly } from './drafts/named-files.ts';
import type { DraftAttachmentRef, SessionDraft } from './types.ts';

export { mergeAttachments, pathsOf } from './drafts/merge-attachments.ts';
export { isAwaited } from './drafts/named-files.ts';

const RETRY_MS = 10_000;

const files = new DraftFiles();
const inTurn = createKeyedMutex();
const closed = new Set<string>();
let drafts = new Map<string, SessionDraft>();
/** Both count changes; while they differ, the memory is ahead of the disk. */
let changed = 0;
let written = 0;
let retry: NodeJS.Timeout | undefined;

/** For whoever changes it: with the files that are still awaited. */
export function getNamedDraft(sessionId: string): SessionDraft | null {
  const draft = currentDrafts().get(sessionId);
  if (!draft?.attachments?.some(({ contentFile }) => contentFile)) return draft ?? null;
  const whole = { ...draft, attachments: draft.attachments.flatMap((ref) => files.complete(ref)) };
  drafts.set(sessionId, whole);
  return whole;
}

export function getSessionDraft(sessionId: string): SessionDraft | null {
  const draft = getNamedDraft(sessionId);
  return draft && withoutAwaited(draft);
}

export function getAllSessionDrafts(): Record<string, SessionDraft> {
  for (const sessionId of currentDrafts().keys()) getNamedDraft(sessionId);
  return Object.fromEntries(readableDrafts());
}

/** With the names of their files only: contents, up to 20 MB each, would hold up the start of every window. */
export function getDraftsWithoutContents(): Record<string, SessionDraft> {
  const short = readableDrafts();
  for (const [sessionId, { text, attachments }] of short) {
    const shorten = (ref: DraftAttachmentRef) =>
      isEnoughNamed(ref, attachments!) ? nameOnly(ref) : files.complete(ref);
    if (attachments) short.set(sessionId, { text, attachments: attachments.flatMap(shorten) });
  }
  return Object.fromEntries(short);
}

function readableDrafts(): Map<string, SessionDraft> {
  const readable = new Map<string, SessionDraft>();
  for (const [sessionId, named] of currentDrafts()) {
    const draft = withoutAwaited(named);
    if (draft) readable.set(sessionId, draft);
  }
  return readable;
}

function withoutAwaited(draft: SessionDraft): SessionDraft | null {
  const { text, attachments = [] } = draft;
  if (!attachments.some(isAwaited)) return draft;
  const there = attachments.filter((ref) => !isAwaited(ref));
  if (!text && there.length === 0) return null;
  return { text, ...(there.length > 0 && { attachments: there }) };
}

/** Whether two states of a draft differ in their text only. */
export const haveSameAttachments = (a: SessionDraft | null, b: SessionDraft | null): boolean =>
  isSameList(a?.attachments ?? [], b?.attachments ?? []);

/**
 * Readers see it at once; settles when it is on disk. An empty draft removes the session's entry. What was pasted needs
 * its content only once: named without it, it stays as it is, or waits for `fillSessionDraft`.
 */
export async function setSessionDraft(
  sessionId: string,
  { text, attachments: given = [] }: SessionDraft,
): Promise<void> {
  const stored = getNamedDraft(sessionId)?.attachments ?? [];
  const attachments = given.map((ref) => completeAttachment(ref, stored));
  if (!text && attachments.length === 0) return deleteSessionDraft(sessionId);
  currentDrafts().set(sessionId, { text, ...(attachments.length > 0 && { attachments }) });
  changed++;
  await flushDrafts();
}

function completeAttachment(given: DraftAttachmentRef, stored: readonly DraftAttachmentRef[]): DraftAttachmentRef {
  const known = !given.content && stored.find((ref) => isSameFile(ref, given));
  return known || normalizeDraftAttachment(given);
}

/**
 * Brings the contents of pasted files that the draft names, and again when a picture has got its preview. What was
 * taken off since stays away.
 */
export async function fillSessionDraft(sessionId: string, given: readonly DraftAttachmentRef[]): Promise<void> {
  for (const file of given.map(normalizeDraftAttachment)) await finishBeforeEnd(fillIn(sessionId, file));
}

async function fillIn(sessionId: string, file: DraftAttachmentRef): Promise<void> {
  const fill = (): SessionDraft | undefined => {
    const { text, attachments = [] } = getNamedDraft(sessionId) ?? { text: '' };
    const filled = attachments.map((ref) => (isSameFile(ref, file) ? file : ref));
    return isSameList(filled, attachments) ? undefined : { text, attachments: filled };
  };
  if (!file.content || !fill()) return;
  await files.keep(file.content);
  // The file may have been taken off meanwhile, and then leaves the disk again.
  const draft = fill();
  changed++;
  await (draft ? setSessionDraft(sessionId, draft) : flushDrafts());
}

/** For the chats of a workspace whose folder was moved: what was attached from there went along. */
export async function moveDraftFiles(sessionIds: readonly string[], before: string, now: string): Promise<void> {
  const follow = (ref: DraftAttachmentRef): DraftAttachmentRef =>
    !ref.content && pathStartsWith(ref.path, before) ? { ...ref, path: now + ref.path.slice(before.length) } : ref;
  for (const sessionId of sessionIds) {
    const { text = '', attachments = [] } = getNamedDraft(sessionId) ?? {};
    const moved = attachments.map(follow);
    if (!isSameList(moved, attachments)) await setSessionDraft(sessionId, { text, attachments: moved });
  }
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

/**
 * Changes that come during a write share the next one. What a full drive refuses is tried again: whoever wrote it may
 * type nothing more that would save it.
 */
export function flushDrafts(): Promise<void> {
  return inTurn('drafts', async () => {
    clearTimeout(retry);
    const state = changed;
    if (state === written) return;
    try {
      await files.write(readableDrafts());
    } catch (error) {
      retry = setTimeout(() => void flushDrafts().catch(() => {}), RETRY_MS).unref();
      throw error;
    }
    written = state;
  });
}

function currentDrafts(): Map<string, SessionDraft> {
  if (changed === written && files.hasChanged()) drafts = files.read();
  return drafts;
}
