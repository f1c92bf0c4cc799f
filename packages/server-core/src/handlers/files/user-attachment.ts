import { readFile, stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { fileForModel } from '@velto/session-tools-core/runtime/guarded-files';
import type { FileAttachment } from '@velto/shared/config/types';
import { readFileAttachment } from '@velto/shared/utils/disk/files';
import { messageOf } from '@velto/shared/utils/message-of';
import type { ImageProcessor, Logger } from '../../platform/types.ts';

const THUMBNAIL = { width: 200, height: 200 };
const USER_ATTACHMENT_MAX_BYTES = 50 * 1024 * 1024;

export const makeThumbnail = (processor: ImageProcessor, input: string | Uint8Array): Promise<Buffer> =>
  processor.process(input, { resize: THUMBNAIL });

/**
 * With all of its bytes, which the chat keeps: the text is cut short, and every unknown kind counts as text. Throws for
 * the user's keys, to which a file of any name may be a link.
 */
export async function readWholeAttachment(path: string): Promise<FileAttachment | null> {
  const attachment = readFileAttachment(path);
  if (attachment) fileForModel(path);
  return attachment && { ...attachment, base64: attachment.base64 ?? (await readFile(path, 'base64')) };
}

/**
 * Reads a file that the user picked or dropped before, for a draft that is opened again. Only this machine's own
 * windows can ask, so the file may lie anywhere.
 */
export async function readUserAttachment(
  processor: ImageProcessor,
  logger: Logger,
  path: unknown,
): Promise<FileAttachment | null> {
  if (typeof path !== 'string' || !isAbsolute(path)) return null;
  try {
    const file = await stat(path).catch(() => null);
    if (!file?.isFile()) return null;
    if (file.size > USER_ATTACHMENT_MAX_BYTES) {
      logger.warn(`[readUserAttachment] file exceeds ${USER_ATTACHMENT_MAX_BYTES} bytes, skipping: ${path}`);
      return null;
    }
    const attachment = await readWholeAttachment(path);
    if (!attachment) return null;
    const thumbnail = await makeThumbnail(processor, path).catch(() => null);
    return thumbnail ? { ...attachment, thumbnailBase64: thumbnail.toString('base64') } : attachment;
  } catch (error) {
    logger.error('readUserAttachment error:', messageOf(error));
    return null;
  }
}
