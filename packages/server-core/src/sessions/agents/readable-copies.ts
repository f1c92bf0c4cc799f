import { randomUUID, createHash } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { existsSync } from 'node:fs';
import { atomicWriteFile, stampOfFile } from '@velto/shared/utils/disk/files';
import { resizeImageForAPI } from '../../services/image.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';
import { readOfficeFile } from '../../services/read-office-file.ts';

const megabytes = (bytes: number) => `${(bytes / 1024 / 1024).toFixed(1)}MB`;

/** A copy of a picture that is small enough for the model to read, or null. */
export async function resizeImageForAgent(
  { id, workspace }: ManagedSession,
  filePath: string,
  maxSizeBytes: number,
): Promise<string | null> {
  try {
    const original = await readFile(filePath);
    const resized = await resizeImageForAPI(original, { maxSizeBytes });
    if (!resized) return null;
    const { buffer, format, width, height } = resized;
    const folder = join(getSessionPath(workspace.rootPath, id), 'tmp');
    await mkdir(folder, { recursive: true });
    const path = join(folder, `resized-${randomUUID()}.${format === 'jpeg' ? 'jpg' : 'png'}`);
    await writeFile(path, buffer);
    const sizes = `${megabytes(original.length)} -> ${megabytes(buffer.length)}`;
    sessionLogger().info(`Image resized for Read: ${sizes} (${width}x${height})`);
    return path;
  } catch (error) {
    sessionLogger().error('Image resize failed:', error);
    return null;
  }
}

const NO_TEXT = 'This document holds no text. Its pages may be pictures.';

/** The path of a document's text, kept because agents read a long one in pieces. */
export async function writeTextForAgent({ id, workspace }: ManagedSession, filePath: string): Promise<string> {
  const version = createHash('sha256')
    .update(`${filePath} ${stampOfFile(filePath)}`)
    .digest('hex')
    .slice(0, 16);
  const folder = join(getSessionPath(workspace.rootPath, id), 'tmp');
  // Hidden in the list of the chat's files, which has the document itself.
  const path = join(folder, `.text-${version}.md`);
  if (existsSync(path)) return path;
  const text = await readOfficeFile(filePath);
  await mkdir(folder, { recursive: true });
  await atomicWriteFile(path, text || NO_TEXT);
  return path;
}
