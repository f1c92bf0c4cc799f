import { readFile } from 'node:fs/promises';
import type { StoredAttachment } from '@velto/core/index';
import { readFileAttachment } from '@velto/shared/utils/disk/files';
import type { IncomingAttachment } from '../adapters/contract.ts';
import type { GatewayContext } from '../context.ts';
import type { Delivery, SentAttachment } from '../sessions.ts';

/** Keeps a message's files with its session, as a window does before it sends. What can't be read is left out. */
export async function resolveAttachments(
  { workspaceId, storeAttachment }: GatewayContext,
  sessionId: string,
  incoming: IncomingAttachment[] = [],
): Promise<Omit<Delivery, 'text'>> {
  const attachments: SentAttachment[] = [];
  const storedAttachments: StoredAttachment[] = [];
  for (const { localPath, fileName } of incoming) {
    const read = localPath ? readFileAttachment(localPath) : null;
    if (!read) continue;
    const file = { ...read, name: fileName || read.name };
    // Every unknown kind counts as text, and text is cut short; the stored copy has to be the very bytes.
    const bytes = file.base64 ?? (await readFile(file.path, 'base64'));
    const stored = await storeAttachment(workspaceId, sessionId, { ...file, base64: bytes });
    const { storedPath, markdownPath, resizedBase64, mimeType } = stored;
    // A platform often names a photo by its number alone, and only its content tells what it is.
    const kind = { type: stored.type, mimeType };
    const base64 = resizedBase64 ?? bytes;
    attachments.push({ ...file, ...kind, path: storedPath, storedPath, markdownPath, base64 });
    storedAttachments.push(stored);
  }
  return attachments.length > 0 ? { attachments, storedAttachments } : {};
}
