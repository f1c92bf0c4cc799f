type AttachmentType = 'image' | 'text' | 'pdf' | 'office' | 'audio';

/** A file that was saved in a session's attachments folder before its message was sent. */
export interface StoredAttachment {
  id: string;
  type: AttachmentType;
  /** The file's own name, as the user knows it. */
  name: string;
  mimeType: string;
  /** Bytes of the stored content, after resizing when the image was resized. */
  size: number;
  /** Only for a resized image: its size before. */
  originalSize?: number;
  storedPath: string;
  thumbnailPath?: string;
  thumbnailBase64?: string;
  /** Markdown copy of an office document. */
  markdownPath?: string;
  /** The model sees neither the file nor its text; its agent may open it with other programs. */
  isOnlyFile?: boolean;
  wasResized?: boolean;
  /** Only for a resized image: what the model gets in place of the original bytes. */
  resizedBase64?: string;
}

export const isAttachment = (value: unknown): value is StoredAttachment =>
  typeof (value as Partial<StoredAttachment> | null)?.name === 'string';

/** As a message keeps it: with the picture itself, every save of the conversation would write that again. */
export function toKeptAttachment({ resizedBase64: _picture, ...kept }: StoredAttachment): StoredAttachment {
  return kept;
}

/** Before the name of a stored attachment: two can have the same. */
const STORED_ID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}_(?=.)/i;

/** As its user has named the file that is stored under this name. */
export const nameOfStored = (storedName: string): string => storedName.replace(STORED_ID, '');
