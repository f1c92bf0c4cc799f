import type { PlatformId } from '@velto/shared/protocol/messaging';
import { messageOf } from '@velto/shared/utils/message-of';
import type { MessagingLogger } from '../../logger.ts';
import type { IncomingAttachment, IncomingMessage } from '../contract.ts';
import { downloadAttachment, MAX_ATTACHMENT_BYTES } from '../download-attachment.ts';

/** A file that a message names by its address. */
export interface LinkedFile extends Pick<IncomingAttachment, 'fileId' | 'fileName' | 'mimeType' | 'fileSize'> {
  url: string;
  headers?: Record<string, string>;
}

export const downloadOf = (
  platform: PlatformId,
  files: LinkedFile[],
  log: MessagingLogger,
): IncomingMessage['download'] => (files.length > 0 ? () => collectAttachments(platform, files, log) : undefined);

/** Downloads what can be had. A file that is too large or fails is left out, and its message still arrives. */
async function collectAttachments(
  platform: PlatformId,
  files: LinkedFile[],
  log: MessagingLogger,
): Promise<IncomingAttachment[]> {
  const attachments: IncomingAttachment[] = [];
  for (const { url, headers, ...file } of files) {
    const size = file.fileSize ?? 0;
    if (size > MAX_ATTACHMENT_BYTES) {
      log.warn(`[${platform}] attachment too large; skipped`, { event: `${platform}_attachment_too_large`, size });
      continue;
    }
    try {
      const downloaded = await downloadAttachment(url, file.fileName ?? 'file', headers);
      attachments.push({ type: file.mimeType?.startsWith('image/') ? 'photo' : 'document', ...file, ...downloaded });
    } catch (error) {
      const event = `${platform}_attachment_download_failed`;
      log.warn(`[${platform}] attachment download failed`, { event, error: messageOf(error) });
    }
  }
  return attachments;
}
