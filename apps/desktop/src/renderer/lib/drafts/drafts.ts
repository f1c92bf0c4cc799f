import { isAbsolutePath, normalizeDraftAttachment } from '@velto/shared/config/drafts/checks';
import type { DraftAttachmentRef, FileAttachment } from '@velto/shared/config/types';

export const CONTENT_PERSIST_CAP = 20 * 1024 * 1024;

/** For the way to the server: a text beside its bytes doubles the time that a large file holds up the window. */
export const withoutSecondCopy = (attachment: FileAttachment): FileAttachment =>
  attachment.base64 ? { ...attachment, text: undefined } : attachment;

function estimateContentSize({ base64 = '', text = '' }: FileAttachment): number {
  return Math.max(Math.floor(base64.length * 0.75), text.length);
}

/** A file on disk is stored by its path, anything else with its content; nothing when that is too large to keep. */
export function toDraftRef(attachment: FileAttachment): DraftAttachmentRef | undefined {
  const { path, name } = attachment;
  if (isAbsolutePath(path)) return { path, name };
  if (estimateContentSize(attachment) > CONTENT_PERSIST_CAP) return undefined;
  return normalizeDraftAttachment({ path, name, content: attachment });
}

export function attachmentFromContentRef({ path, name, content }: DraftAttachmentRef): FileAttachment | undefined {
  return content && { path, name, ...content };
}

/** The start page's draft, which becomes a chat when it is sent. */
export const startDraftOf = (workspaceId: string): string => `start-${workspaceId}`;
