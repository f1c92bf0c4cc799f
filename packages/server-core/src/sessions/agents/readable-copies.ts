/*
 * Gives an agent copies of files that it may be unable to read as they are, written to the
 * session's tmp folder. copyForAgent names a copy after the file's path and stamp and looks for
 * one made earlier; failing that, readForAgent tries document, picture and text in this order, and
 * the result is written under its ending. Undefined means that there is no copy and the caller
 * keeps to the file itself. resizeImageForAgent stands apart: a call that succeeds writes a new
 * file, and errors end as a logged null, while copyForAgent lets them through to its caller.
 */
import { randomUUID, createHash } from 'node:crypto';
import { isUtf8 } from 'node:buffer';
import { createReadStream, existsSync } from 'node:fs';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { fileForModel } from '@velto/session-tools-core/runtime/guarded-files';
import { kindOfPicture } from '@velto/shared/agent/backend/picture-kind';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { i18n } from '@velto/shared/i18n/instance';
import { encodingOf } from '@velto/shared/utils/content/decode-text';
import { getExtension, getFileType } from '@velto/shared/utils/content/file-types';
import { atomicWriteFile, stampOfFile } from '@velto/shared/utils/disk/files';
import { mayBeDocument } from '../../services/document-kind.ts';
import { resizeImageForAPI, toShownKind } from '../../services/image.ts';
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
    const original = await readFile(fileForModel(filePath));
    const resized = await resizeImageForAPI(original, { maxSizeBytes });
    if (!resized) return null;
    const { buffer, format, width, height } = resized;
    const folder = join(getSessionPath(workspace.rootPath, id), 'tmp');
    await mkdir(folder, { recursive: true });
    // The random part keeps two resizings of one picture from writing over each other.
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
const LARGEST_TEXT = 20_000_000;

/** Drawings are texts, and a model reads them as such. */
const isPicture = (path: string) => getFileType(path) === 'image' && getExtension(path) !== '.svg';

async function decode(filePath: string, readsItself: readonly string[]): Promise<string | undefined> {
  // Looks at the size before reading, so that a huge file is not loaded just to be refused. A file
  // of exactly 20,000,000 bytes is still decoded.
  if ((await stat(filePath)).size > LARGEST_TEXT) return undefined;
  const bytes = await readFile(filePath);
  if (isUtf8(bytes)) return undefined;
  const encoding = encodingOf(bytes, i18n.language);
  // UTF-16 holds a zero byte for each plain Latin letter ("A" is 41 00), so a zero byte speaks for
  // a binary file only in other encodings.
  const isBinary = !encoding.startsWith('utf-16') && bytes.includes(0);
  if (isBinary || encoding === 'utf-8' || readsItself.includes(encoding)) return undefined;
  const note = `[This file is in ${encoding}. To change it, use a command that keeps its encoding.]`;
  return `${new TextDecoder(encoding).decode(bytes)}\n\n${note}`;
}

/** What a copy holds, and its ending; nothing where the agent can read the file itself. */
async function readForAgent(filePath: string, readsItself: readonly string[], drawingsTo: string) {
  // The end is inclusive, so this reads the first 64 bytes at most.
  const start = await buffer(createReadStream(filePath, { end: 63 }));
  const document = mayBeDocument(filePath, start) ? await readOfficeFile(filePath, undefined, drawingsTo) : undefined;
  if (document) return { ending: '.md', content: document.text || NO_TEXT };
  if (isPicture(filePath)) {
    const bytes = await readFile(filePath);
    const content = await toShownKind(bytes);
    // Twelve bytes become 16 base64 characters without padding, enough to tell the kind without
    // encoding the whole picture.
    const kind = kindOfPicture(content.toString('base64', 0, 12));
    if (!kind) throw new Error('It is of a kind that cannot be shown here. Convert it first.');
    // Compares the buffers by identity: getting the same one back means that nothing was
    // converted, so no copy is needed.
    return content === bytes ? undefined : { ending: kind === 'image/jpeg' ? '.jpg' : '.png', content };
  }
  const content = await decode(filePath, readsItself);
  return content === undefined ? undefined : { ending: '.txt', content };
}

/** The path of a copy that the agent can read, kept because agents read a long text in pieces. */
export async function copyForAgent(
  { id, workspace }: ManagedSession,
  filePath: string,
  readsItself: readonly string[],
): Promise<string | undefined> {
  const stamp = stampOfFile(filePath);
  if (!stamp || readsItself.includes(getExtension(filePath))) return undefined;
  // The stamp is part of the hash, so a changed file gets another name and its old copy is not
  // taken for the new content.
  const version = createHash('sha256').update(`${filePath} ${stamp}`).digest('hex').slice(0, 16);
  const folder = join(getSessionPath(workspace.rootPath, id), 'tmp');
  // Hidden in the list of the chat's files, which has the file itself.
  const pathOf = (ending: string) => join(folder, `.text-${version}${ending}`);
  // The ending is known only after the conversion, so a copy made earlier is looked for under the
  // four endings that readForAgent can give.
  const made = ['.md', '.png', '.jpg', '.txt'].map(pathOf).find(existsSync);
  if (made) return made;
  await mkdir(folder, { recursive: true });
  // Pictures of a document's pages get paths that begin like the copy's own, so they belong to the
  // same version of the file.
  const copy = await readForAgent(fileForModel(filePath), readsItself, pathOf('-page'));
  if (!copy) return undefined;
  // The look-up above takes a file at this path as finished, so a half-written one must not appear
  // there.
  await atomicWriteFile(pathOf(copy.ending), copy.content);
  return pathOf(copy.ending);
}
