import { randomUUID } from 'node:crypto';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { StoredAttachment } from '@velto/core/index';
import type { FileAttachment } from '@velto/shared/config/types';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { ensureAttachmentsDir, validateSessionId } from '@velto/shared/sessions/paths';
import { engineError, say } from '@velto/shared/i18n/say';
import { messageOf } from '@velto/shared/utils/message-of';
import type { PlatformServices } from '../../platform/types.ts';
import { toShownKind } from '../../services/image.ts';
import type { HandlerDeps, SessionOperations } from '../deps.ts';
import { fitIntoFolder, sanitizeFilename } from '../../domain/index.ts';
import { fitImageForModel } from './fit-image.ts';
import { HEIC, identify, readForModel } from './read-for-model.ts';
import { makeThumbnail } from './user-attachment.ts';

/** Base64 of some windows counts a few bytes more or less than the file has. */
const SIZE_TOLERANCE = 100;

/** Its text is what an agent reads and changes. */
const DRAWING = 'image/svg+xml';

function attachmentsFolder(sessions: SessionOperations, workspaceId: string | undefined, sessionId: string): string {
  if (!workspaceId) throw new Error('Cannot determine workspace for attachment storage');
  const workspace = getWorkspaceByNameOrId(workspaceId);
  if (!workspace) throw new Error(`Workspace not found: ${workspaceId}`);
  validateSessionId(sessionId);
  // Storing would otherwise make a folder for a session that does not exist.
  if (sessions.getSessionWorkspace(sessionId)?.id !== workspace.id) throw new Error(`Session not found: ${sessionId}`);
  return ensureAttachmentsDir(workspace.rootPath, sessionId);
}

function contentOf({ base64, text, size }: FileAttachment): Buffer {
  if (!base64) {
    if (text) return Buffer.from(text, 'utf8');
    throw new Error('Attachment has no content (neither base64 nor text)');
  }
  const bytes = Buffer.from(base64, 'base64');
  if (Math.abs(bytes.length - size) > SIZE_TOLERANCE) {
    throw new Error(`Attachment corrupted: size mismatch (expected ${size}, got ${bytes.length})`);
  }
  return bytes;
}

/** Keeps a file with its session before the message is sent; what was written is removed again when a step fails. */
export async function storeAttachment(
  { platform, sessionManager }: Pick<HandlerDeps, 'platform' | 'sessionManager'>,
  workspaceId: string | undefined,
  sessionId: string,
  attachment: FileAttachment,
): Promise<StoredAttachment> {
  const { logger } = platform;
  const written: string[] = [];
  const write = async (path: string, content: string | Uint8Array) => {
    written.push(path);
    await writeFile(path, content);
    return path;
  };
  try {
    const folder = attachmentsFolder(sessionManager, workspaceId, sessionId);
    return await store(platform, folder, attachment, write);
  } catch (error) {
    if (written.length) logger.info(`Cleaning up ${written.length} orphaned file(s) after storage error`);
    await Promise.all(written.map((path) => rm(path, { force: true }).catch(() => {})));
    logger.error('storeAttachment error:', messageOf(error));
    throw new Error(`Failed to store attachment: ${messageOf(error)}`, { cause: error });
  }
}

/** What its user has to know of a file before it is sent: what would become of it is tried in a folder of its own. */
export async function checkAttachment(platform: PlatformServices, attachment: FileAttachment): Promise<string | null> {
  const { name } = attachment;
  const folder = await mkdtemp(join(tmpdir(), 'velto-attachment-'));
  const write = async (path: string, content: string | Uint8Array) => {
    await writeFile(path, content);
    return path;
  };
  try {
    const { isOnlyFile } = await store(platform, folder, attachment, write);
    return isOnlyFile ? say('engine.attachment.onlyFile', { name }).words : null;
  } catch (error) {
    const reason = messageOf((error as Error).cause ?? error);
    return say('engine.attachment.refused', { name, reason }).words;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function store(
  { imageProcessor, logger }: PlatformServices,
  folder: string,
  attachment: FileAttachment,
  write: (path: string, content: string | Uint8Array) => Promise<string>,
): Promise<StoredAttachment> {
  const { name, size } = attachment;
  if (size === 0) throw engineError('engine.document.none');
  const id = randomUUID();
  const original = contentOf(attachment);
  const { type, mimeType } = identify(attachment, original);
  const isImage = type === 'image' && Boolean(attachment.base64) && mimeType !== DRAWING;
  const isToFit = isImage && mimeType !== HEIC;
  const content = isToFit ? await fitImageForModel(original, mimeType, imageProcessor, logger) : original;
  const wasResized = content !== original;
  // The file itself stays of its kind: the agent may be asked to put it to use.
  const shown = isImage ? await toShownKind(content) : content;
  const storedPath = await write(join(folder, fitIntoFolder(`${id}_${sanitizeFilename(name)}`, folder)), content);

  const thumbnail = await makeThumbnail(imageProcessor, shown).catch((error: unknown) => {
    logger.info('Thumbnail generation failed (using fallback):', messageOf(error));
    // Drawings have one from the window, which can try them out where they hold up nobody.
    return attachment.thumbnailBase64 ? Buffer.from(attachment.thumbnailBase64, 'base64') : undefined;
  });
  const thumbnailPath = thumbnail && (await write(join(folder, `${id}_thumb.png`), thumbnail));
  const file = { type, name, storedPath, bytes: original };
  const isUnseen = mimeType === HEIC && shown === content;
  const reading = type === 'image' ? { type, isOnlyFile: isUnseen } : await readForModel(file, write, logger);
  return {
    id,
    type: reading.type as StoredAttachment['type'],
    name,
    mimeType,
    size: wasResized ? content.length : size,
    ...(wasResized ? { originalSize: size } : {}),
    storedPath,
    ...(thumbnail && thumbnailPath ? { thumbnailPath, thumbnailBase64: thumbnail.toString('base64') } : {}),
    ...(reading.markdownPath ? { markdownPath: reading.markdownPath } : {}),
    ...(reading.isOnlyFile ? { isOnlyFile: true } : {}),
    wasResized,
    ...(shown !== original ? { resizedBase64: shown.toString('base64') } : {}),
  };
}
