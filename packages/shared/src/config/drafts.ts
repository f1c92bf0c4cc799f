import { readJsonFileSync } from '../utils/files.ts';
import { isRecord } from '../utils/is-record.ts';
import { writeJsonFile } from '../utils/json-store.ts';
import { normalizeDraftAttachment, isSessionDraft } from './draft-checks.ts';
import { DRAFTS_FILE } from './paths.ts';
import type { SessionDraft } from './types.ts';

export {
  isDraftAttachmentContent,
  isDraftAttachmentRef,
  isSessionDraft,
  normalizeDraftAttachment,
} from './draft-checks.ts';

interface DraftsData {
  drafts: Record<string, SessionDraft>;
  updatedAt: number;
}

export function getSessionDraft(sessionId: string): SessionDraft | null {
  const { drafts } = loadDraftsData();
  return Object.hasOwn(drafts, sessionId) ? drafts[sessionId]! : null;
}

export function getAllSessionDrafts(): Record<string, SessionDraft> {
  return loadDraftsData().drafts;
}

/** An empty draft removes the session's entry. */
export function setSessionDraft(sessionId: string, { text, attachments = [] }: SessionDraft): void {
  if (!text && attachments.length === 0) return deleteSessionDraft(sessionId);
  const draft: SessionDraft = { text };
  if (attachments.length > 0) draft.attachments = attachments.map(normalizeDraftAttachment);
  saveDrafts({ ...loadDraftsData().drafts, [sessionId]: draft });
}

export function deleteSessionDraft(sessionId: string): void {
  const { [sessionId]: _removed, ...drafts } = loadDraftsData().drafts;
  saveDrafts(drafts);
}

function loadDraftsData(): DraftsData {
  try {
    const stored = readJsonFileSync(DRAFTS_FILE);
    if (!isDraftsFile(stored)) return { drafts: {}, updatedAt: 0 };
    const drafts = Object.fromEntries(
      Object.entries(stored.drafts).filter((entry): entry is [string, SessionDraft] => isSessionDraft(entry[1])),
    );
    return { drafts, updatedAt: typeof stored.updatedAt === 'number' ? stored.updatedAt : 0 };
  } catch {
    return { drafts: {}, updatedAt: 0 };
  }
}

function saveDrafts(drafts: Record<string, SessionDraft>): void {
  writeJsonFile(DRAFTS_FILE, { drafts, updatedAt: Date.now() }, isDraftsFile);
}

function isDraftsFile(stored: unknown): stored is { drafts: Record<string, unknown>; updatedAt?: unknown } {
  return isRecord(stored) && isRecord(stored.drafts);
}
