/*
 * Writes a smaller copy of a picture into the session's tmp folder and gives its path. Null stands
 * both for a picture that the resizer gave nothing for and for a failure, which is logged, so a
 * caller has one case to handle and no error to catch.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getSessionPath } from '@velto/shared/sessions/paths';
import { resizeImageForAPI } from '../../services/image.ts';
import { sessionLogger } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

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
    // A fresh name for each call, so that copies made at the same time don't overwrite each other;
    // formats other than jpeg get the ending png.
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
