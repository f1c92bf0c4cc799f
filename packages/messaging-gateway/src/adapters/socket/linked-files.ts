/*
 * Turns the files that a message links into one function that downloads them. Nothing is fetched
 * until it is called, and without files there is none.
 */
import type { IncomingAttachment, IncomingMessage } from '../contract.ts';
import {
  AttachmentTooLargeError,
  downloadAttachment,
  downloadEach,
  MAX_ATTACHMENT_BYTES,
} from '../download-attachment.ts';

/** A file that a message names by its address. */
export interface LinkedFile extends Pick<IncomingAttachment, 'fileId' | 'fileName' | 'mimeType' | 'fileSize'> {
  url: string;
  headers?: Record<string, string>;
}

export const downloadOf = (files: LinkedFile[]): IncomingMessage['download'] =>
  files.length > 0 ? () => downloadEach(files, download) : undefined;

/**
 * Splits off `url` and `headers`, so the token stays out of the attachment. An unknown size counts
 * as 0 and passes this first check.
 */
async function download({ url, headers, ...file }: LinkedFile): Promise<IncomingAttachment> {
  const { fileName = 'file', fileSize = 0, mimeType = '' } = file;
  if (fileSize > MAX_ATTACHMENT_BYTES) throw new AttachmentTooLargeError();
  const downloaded = await downloadAttachment(url, fileName, headers);
  return { type: mimeType.startsWith('image/') ? 'photo' : 'document', ...file, ...downloaded };
}
