import { createHash } from 'node:crypto';
import { extname } from 'node:path';
import type { StoredAttachment } from '@velto/core/index';
import { kindOfPicture } from '@velto/shared/agent/backend/picture-kind';
import { engineError } from '@velto/shared/i18n/say';
import type { FileAttachment } from '@velto/shared/utils/content/file-types';
import { messageOf } from '@velto/shared/utils/message-of';
import type { Logger } from '../../platform/types.ts';
import { isHeic } from '../../platform/heic.ts';
import { documentKindOf, mayBeDocument } from '../../services/document-kind.ts';
import { isShowable, readOfficeFile } from '../../services/read-office-file.ts';

type Kind = Pick<FileAttachment, 'type' | 'mimeType'>;

export const HEIC = 'image/heic';
const HEIF = 'image/heif';

/** What it is, whatever its name says: a photo or a scan is to be seen without an ending, too. */
export function identify({ type, mimeType }: Kind, bytes: Buffer): Kind {
  const start = bytes.toString('latin1', 0, 12);
  // Sounds and films begin like one kind of picture.
  const picture = /^RIFF(?!.{4}WEBP)/s.test(start) ? undefined : kindOfPicture(bytes.toString('base64', 0, 12));
  if (picture) return { type: 'image', mimeType: picture };
  if (isHeic(bytes) || mimeType === HEIF) return { type: 'image', mimeType: HEIC };
  return documentKindOf(bytes) === 'pdf' ? { type: 'pdf', mimeType: 'application/pdf' } : { type, mimeType };
}

interface StoredFile {
  type: FileAttachment['type'];
  name: string;
  storedPath: string;
  bytes: Buffer;
}

type Reading = Pick<StoredAttachment, 'markdownPath' | 'isOnlyFile'> & { type: FileAttachment['type'] };

const MOST_REMEMBERED = 4;
const remembered = new Map<string, ReturnType<typeof readOfficeFile>>();

/** A file is checked when it is attached, and read again when it is sent. */
function readOnce(path: string, bytes: Buffer): ReturnType<typeof readOfficeFile> {
  const key = createHash('sha256').update(extname(path)).update(bytes).digest('hex');
  const reading = remembered.get(key) ?? readOfficeFile(path);
  remembered.set(key, reading);
  // A busy machine may have taken too long, and does better next time.
  reading.catch(() => remembered.delete(key));
  if (remembered.size > MOST_REMEMBERED) remembered.delete(remembered.keys().next().value!);
  return reading;
}

/** What a model gets of a file that is no picture: its pages, its text, or only its place. */
export async function readForModel(
  { type, name, storedPath, bytes }: StoredFile,
  write: (path: string, content: string) => Promise<string>,
  logger: Logger,
): Promise<Reading> {
  // Plain text is read where it lies.
  const asFile = { type, isOnlyFile: bytes.includes(0) && !isWideText(bytes) };
  if (type !== 'office' && !mayBeDocument(name, bytes)) return asFile;
  try {
    const document = await readOnce(storedPath, bytes);
    if (type === 'pdf' && isShowable(document)) return { type };
    if (!document && type === 'office' && asFile.isOnlyFile) throw engineError('engine.document.damaged');
    if (!document) return asFile;
    if (!document.text) throw engineError('engine.document.empty');
    const markdownPath = await write(`${storedPath}.md`, document.text);
    logger.info(`Converted Office file to markdown: ${markdownPath}`);
    return { type: 'office', markdownPath };
  } catch (error) {
    logger.error('Office to markdown conversion failed:', messageOf(error));
    // Its user may know the password, and its agent a program that opens it.
    if (type === 'pdf') return { type: 'office', isOnlyFile: true };
    throw new Error(`Failed to convert "${name}" to readable format: ${messageOf(error)}`, { cause: error });
  }
}

/** As Excel saves plain text: each letter takes two bytes, one of which is mostly zero. */
const isWideText = (bytes: Buffer) => /^(?:\xff\xfe|\xfe\xff)/.test(bytes.toString('latin1', 0, 2));
