import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { StoredAttachment } from '@velto/core/index';
import { fileForModel } from '@velto/session-tools-core/runtime/guarded-files';
import type { AgentAttachment } from '@velto/shared/agent/backend/types';
import { getSessionAttachmentsPath } from '@velto/shared/sessions/paths';
import type { FileAttachment } from '@velto/shared/config/types';
import { readFileAttachment } from '@velto/shared/utils/disk/files';
import { getWorkspaceAllowedDirs, validateFilePath } from '../../domain/index.ts';
import { isShowable, readOfficeFile } from '../../services/read-office-file.ts';
import { toShownKind } from '../../services/image.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

async function withShownPicture<File extends Pick<AgentAttachment, 'type' | 'base64'>>(file: File): Promise<File> {
  if (file.type !== 'image' || !file.base64) return file;
  const picture = await toShownKind(Buffer.from(file.base64, 'base64'));
  return { ...file, base64: picture.toString('base64') };
}

/** A PDF that models refuse they would refuse again with every later message. Its agent reads it where it lies. */
async function withShownPages(file: FileAttachment): Promise<FileAttachment> {
  if (file.type !== 'pdf') return withShownPicture(file);
  const document = await readOfficeFile(file.path).catch(() => undefined);
  return isShowable(document) ? file : { ...file, type: 'office', base64: undefined };
}

/** Reads files that an agent names for another session; what it may not read is left out. */
export async function readAgentAttachments(
  session: ManagedSession,
  requested: { path: string; name?: string }[] = [],
  caller: string,
  extraFolders: string[] = [],
): Promise<AgentAttachment[] | undefined> {
  const allowed = [...getWorkspaceAllowedDirs(session.workspace.id), ...extraFolders];
  const files: AgentAttachment[] = [];
  for (const { path, name } of requested) {
    try {
      const file = readFileAttachment(fileForModel(await validateFilePath(path, allowed)));
      // Models are shown pictures and PDFs only; any other file they read where it lies.
      if (file) files.push({ ...(await withShownPages(file)), storedPath: file.path, name: name ?? file.name });
      else sessionLogger().warn(`${caller}: attachment not found: ${path}`);
    } catch (error) {
      sessionLogger().warn(`${caller}: blocked attachment path ${path}:`, error);
    }
  }
  return files.length ? files : undefined;
}

/**
 * For a message that waited over a restart or is sent again. Models are shown its pictures and PDFs, not their names.
 */
export function readStoredAttachments(
  { workspace, id }: ManagedSession,
  attachments: StoredAttachment[] = [],
): Promise<AgentAttachment[]> {
  const folder = getSessionAttachmentsPath(workspace.rootPath, id);
  const read = async (attachment: StoredAttachment): Promise<AgentAttachment> => {
    if (attachment.type !== 'image' && attachment.type !== 'pdf') return attachment;
    try {
      const base64 = await readFile(fileForModel(join(folder, basename(attachment.storedPath))), 'base64');
      return await withShownPicture({ ...attachment, base64 });
    } catch (error) {
      sessionLogger().warn(`An attachment of session ${id} cannot be read:`, error);
      return attachment;
    }
  };
  return Promise.all(attachments.map(read));
}
