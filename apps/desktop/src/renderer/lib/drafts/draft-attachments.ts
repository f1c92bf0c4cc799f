/*
 * Turns attachments into the references that a draft stores, and back into attachments. Restoring
 * prefers content held in the reference itself, then a file noted as chosen here, then whatever
 * the workspace can read. What can't be kept or found is logged and left out, or comes back as
 * null.
 */
import type { DraftAttachmentRef, FileAttachment } from '@velto/shared/config/types';
import { desktopApi } from '../desktop-api.ts';
import { isChosenFile, readWorkspaceFile } from './chosen-files.ts';
import { attachmentFromContentRef, toDraftRef, withoutSecondCopy } from './drafts.ts';

export function toRefs(attachments: readonly FileAttachment[]): DraftAttachmentRef[] {
  const refs = attachments.map((attachment) => {
    const ref = toDraftRef(withoutSecondCopy(attachment));
    if (!ref) console.warn('Too large to keep in the draft:', attachment.name, attachment.size);
    return ref;
  });
  return refs.filter((ref) => ref !== undefined);
}

export function isSameRef(a: DraftAttachmentRef, b: DraftAttachmentRef): boolean {
  const [content, other] = [a.content, b.content];
  // Content absent on both sides counts as the same, so path and name then decide.
  const hasSameContent = (['base64', 'text', 'thumbnailBase64'] as const).every(
    (key) => content?.[key] === other?.[key],
  );
  return a.path === b.path && a.name === b.name && hasSameContent;
}

export async function restoreAttachment(ref: DraftAttachmentRef): Promise<FileAttachment | null> {
  const inline = attachmentFromContentRef(ref);
  if (inline) return inline;
  // A failed read becomes null, which lets the next source be tried instead of ending the restore.
  const read = (from: typeof readWorkspaceFile) => from(ref.path).catch(() => null);
  const own = isChosenFile(ref.path) ? await read(desktopApi().readUserAttachment) : null;
  // A message that comes back left its files at the workspace's server, which may be another machine.
  const file = own ?? (await read(readWorkspaceFile));
  if (!file) console.warn('A file attached to a draft is gone:', ref.path);
  // The copy that a session keeps of a file has a longer name.
  return file && { ...file, name: ref.name };
}
