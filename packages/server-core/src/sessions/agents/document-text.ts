import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { atomicWriteFile, stampOfFile } from '@velto/shared/utils/disk/files';
import { readOfficeFile } from '../../services/read-office-file.ts';
import type { ManagedSession } from '../types.ts';

/** A damaged or hostile file may never come to its end. */
const PATIENCE_MS = 5 * 60_000;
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
  const text = await readOfficeFile(filePath, AbortSignal.timeout(PATIENCE_MS));
  await mkdir(folder, { recursive: true });
  await atomicWriteFile(path, text || NO_TEXT);
  return path;
}
