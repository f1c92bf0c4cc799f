import { stat } from 'node:fs/promises';
import type { FileStat } from '@velto/shared/protocol/contract/files';
import { validateFilePath } from '../../domain/index.ts';

/** Asked about every path that an answer names, so a missing or forbidden one is no failure. */
export async function statFile(path: unknown, allowedDirs: readonly string[]): Promise<FileStat | null> {
  const stats = await validateFilePath(String(path), allowedDirs)
    .then((checked) => stat(checked))
    .catch(() => undefined);
  return stats?.isFile() ? { size: stats.size, mtime: stats.mtimeMs } : null;
}
