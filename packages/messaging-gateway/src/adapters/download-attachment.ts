import { randomBytes } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import type { IncomingAttachment } from './contract.ts';

export const MAX_ATTACHMENT_BYTES = 20 * 1024 * 1024;
const DOWNLOAD_TIMEOUT_MS = 120_000;

type Download = Pick<IncomingAttachment, 'localPath'>;

export interface DownloadedFile {
  localPath: string;
  fileSize: number;
}

export class AttachmentTooLargeError extends Error {
  constructor() {
    super(`attachment exceeds ${MAX_ATTACHMENT_BYTES} bytes`);
  }
}

/** Fetches a file into the temporary folder. The address may hold a token, so no error repeats it. */
export async function downloadAttachment(
  url: string,
  fileName: string,
  headers?: Record<string, string>,
): Promise<DownloadedFile> {
  if (!URL.canParse(url)) throw new Error('download failed: not an address');
  const response = await fetch(url, { headers, signal: AbortSignal.timeout(DOWNLOAD_TIMEOUT_MS) });
  const isTooLarge = Number(response.headers.get('content-length')) > MAX_ATTACHMENT_BYTES;
  if (response.ok && response.body && !isTooLarge) return saveAttachment(response.body, fileName);

  await response.body?.cancel();
  if (isTooLarge) throw new AttachmentTooLargeError();
  throw new Error(`download failed: ${response.status} ${response.statusText}`);
}

/**
 * Writes a stream to the temporary folder, up to the limit. Of the sender's name for it, only a plain ending is used.
 */
export async function saveAttachment(
  content: AsyncIterable<Uint8Array> | Iterable<Uint8Array>,
  fileName: string,
): Promise<DownloadedFile> {
  const ending = /^\.[a-z\d]{1,10}$/i.exec(extname(fileName))?.[0] ?? '';
  const localPath = join(tmpdir(), `velto-messaging-${randomBytes(12).toString('hex')}${ending}`);
  let fileSize = 0;

  async function* upToLimit() {
    for await (const chunk of content) {
      fileSize += chunk.length;
      if (fileSize > MAX_ATTACHMENT_BYTES) throw new AttachmentTooLargeError();
      yield chunk;
    }
  }

  try {
    await writeFile(localPath, upToLimit(), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    await rm(localPath, { force: true });
    throw error;
  }
  return { localPath, fileSize };
}

/** Fetches all files of a message. When one fails, none is kept. */
export async function downloadEach<File, Attachment extends Download>(
  files: File[],
  download: (file: File) => Promise<Attachment>,
): Promise<Attachment[]> {
  const attachments: Attachment[] = [];
  try {
    for (const file of files) attachments.push(await download(file));
    return attachments;
  } catch (error) {
    await discardDownloads(attachments);
    throw error;
  }
}

export async function discardDownloads(attachments: Download[] = []): Promise<void> {
  await Promise.allSettled(attachments.map(({ localPath }) => localPath && rm(localPath, { force: true })));
}

/** What a sender is told whose file did not arrive. */
export const explainDrop = (error: unknown): string =>
  error instanceof AttachmentTooLargeError
    ? `Attachment too large (>${Math.round(MAX_ATTACHMENT_BYTES / 2 ** 20)}MB). Not forwarded.`
    : 'Failed to download your attachment. Please try again.';

export const LOST_MESSAGE =
  '⏹ Velto was closed before your message arrived. Once it is open, send it again, with what you wrote after it.';
