/*
 * Turns the file of a Telegram message into a downloaded attachment. It picks the file record from
 * the message, asks the Bot API for the file's path and downloads from there. The size is checked
 * on the record and again on the API's answer, both before the download.
 */
import { extname } from 'node:path';
import type { Message } from 'grammy/types';
import type { Api } from 'grammy/web';
import type { IncomingAttachment } from '../contract.ts';
import { AttachmentTooLargeError, downloadAttachment, MAX_ATTACHMENT_BYTES } from '../download-attachment.ts';
import { extensionOf } from '../extension-of.ts';

export const MEDIA_TYPES = ['photo', 'document', 'voice', 'video', 'audio'] as const;
export type MediaType = (typeof MEDIA_TYPES)[number];

const DEFAULT_MIME_TYPES: Partial<Record<MediaType, string>> = {
  photo: 'image/jpeg',
  voice: 'audio/ogg',
  video: 'video/mp4',
  audio: 'audio/mpeg',
};

interface TelegramFile {
  file_id: string;
  file_name?: string;
  mime_type?: string;
  file_size?: number;
}

/** Fetches the file of a message; of a photo its largest size. `fileRoot` holds the token. */
export async function downloadToTemp(api: Api, fileRoot: string, message: Message): Promise<IncomingAttachment> {
  const type = MEDIA_TYPES.find((kind) => message[kind]) ?? 'document';
  const file: TelegramFile | undefined = type === 'photo' ? message.photo?.at(-1) : message[type];
  if (!file) throw new Error('the message holds no file');
  refuseTooLarge(file);
  const { file_id: fileId, mime_type: mimeType = DEFAULT_MIME_TYPES[type] } = file;
  const stored = await api.getFile(fileId);
  if (!stored.file_path) throw new Error(`getFile returned no file_path for ${fileId}`);
  refuseTooLarge(stored);

  // The stored path's extension goes before the one derived from the MIME type. A nameless photo
  // stored as .jpg becomes "photo-<time>.jpg", while "plan.md" keeps its name.
  const extension = extname(stored.file_path) || extensionOf(mimeType);
  const name = file.file_name || `${type}-${Date.now()}`;
  const download = await downloadAttachment(`${fileRoot}/${stored.file_path}`, `${type}${extension}`);
  return { type, fileId, fileName: extname(name) ? name : name + extension, mimeType, ...download };
}

/**
 * A size that Telegram leaves out counts as 0 and passes here.
 */
function refuseTooLarge({ file_size = 0 }: TelegramFile): void {
  if (file_size > MAX_ATTACHMENT_BYTES) throw new AttachmentTooLargeError();
}
