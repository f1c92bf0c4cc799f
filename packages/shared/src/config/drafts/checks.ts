import { isAbsolutePathForPlatform } from '@velto/core/paths';
import { isRecord } from '../../utils/is-record.ts';
import type { AttachmentType, DraftAttachmentContent, DraftAttachmentRef, SessionDraft } from '../types.ts';

const ATTACHMENT_TYPES: ReadonlySet<unknown> = new Set<AttachmentType>([
  'image',
  'pdf',
  'text',
  'office',
  'audio',
  'unknown',
]);
const OPTIONAL_TEXTS = ['base64', 'text', 'thumbnailBase64'] as const;

export function isSessionDraft(value: unknown): value is SessionDraft {
  if (!isRecord(value) || typeof value.text !== 'string') return false;
  const { attachments } = value;
  return attachments === undefined || (Array.isArray(attachments) && attachments.every(isDraftAttachmentRef));
}

/** Without content, the file is read from its path again, so that path must be a whole one. */
export function isDraftAttachmentRef(value: unknown): value is DraftAttachmentRef {
  if (!isRecord(value) || typeof value.path !== 'string' || typeof value.name !== 'string') return false;
  if (value.content !== undefined) return isDraftAttachmentContent(value.content);
  return typeof value.contentFile === 'string' || isAbsolutePath(value.path);
}

export function isDraftAttachmentContent(value: unknown): value is DraftAttachmentContent {
  return (
    isRecord(value) &&
    ATTACHMENT_TYPES.has(value.type) &&
    typeof value.mimeType === 'string' &&
    typeof value.size === 'number' &&
    OPTIONAL_TEXTS.every((key) => value[key] === undefined || typeof value[key] === 'string')
  );
}

/** Keeps the known fields only, and content only when it is whole. */
export function normalizeDraftAttachment({ path, name, content }: DraftAttachmentRef): DraftAttachmentRef {
  if (!isDraftAttachmentContent(content)) return { path, name };
  const { type, mimeType, size } = content;
  const texts = OPTIONAL_TEXTS.filter((key) => content[key] !== undefined).map((key) => [key, content[key]]);
  return { path, name, content: { type, mimeType, size, ...Object.fromEntries(texts) } };
}

/** Also one on a drive or in a network folder of Windows, wherever this runs. */
export const isAbsolutePath = (path: string): boolean =>
  ['linux', 'win32'].some((platform) => isAbsolutePathForPlatform(path, platform));
