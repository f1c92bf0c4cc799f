import { statSync, type Dirent, type Stats } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { SessionFile, WorkspaceFile } from '@velto/shared/protocol/sessions';

const isShown = ({ name }: Dirent): boolean => name !== 'session.jsonl' && !name.startsWith('.');

/** Null for what an agent removed since it was listed, and for links that lead nowhere. */
const sizeOf = (path: string): Promise<number | null> =>
  stat(path).then(
    ({ size }) => size,
    () => null,
  );

/** The files of a session as its file browser shows them: folders first, empty and hidden ones left out. */
export async function scanSessionDirectory(folder: string): Promise<SessionFile[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const shown = entries.filter(isShown);
  const nodes = await Promise.all(
    shown.map(async (entry): Promise<SessionFile | undefined> => {
      const { name } = entry;
      const path = join(folder, name);
      if (!entry.isDirectory()) {
        const size = await sizeOf(path);
        return size === null ? undefined : { name, path, type: 'file', size };
      }
      const children = await scanSessionDirectory(path).catch(() => []);
      return children.length ? { name, path, type: 'directory', children } : undefined;
    }),
  );
  return nodes
    .filter((node) => node !== undefined)
    .toSorted((a, b) => a.type.localeCompare(b.type) || a.name.localeCompare(b.name));
}

interface Owner {
  sessionId: string;
  sessionTitle?: string;
}

/** Other clients get their turn after this many files. */
const FILES_AT_A_STRETCH = 500;

/** Synchronous: through the thread pool, thousands of these take several times as long. */
function statOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

/** The same files as entries of the workspace's list. `category` is the first folder on the way down. */
export async function listWorkspaceFiles(folder: string, owner: Owner, category?: string): Promise<WorkspaceFile[]> {
  const entries = (await readdir(folder, { withFileTypes: true })).filter(isShown);
  const origin = category === 'attachments' ? 'upload' : 'generated';
  let files: WorkspaceFile[] = [];
  for (const [index, entry] of entries.entries()) {
    const { name } = entry;
    const path = join(folder, name);
    if (index % FILES_AT_A_STRETCH === FILES_AT_A_STRETCH - 1) await setImmediate();
    if (entry.isDirectory()) {
      // The engine's own records, two for every chat, would crowd out what the user looks for.
      if (category === undefined && name === 'meta') continue;
      files = files.concat(await listWorkspaceFiles(path, owner, category ?? name).catch(() => []));
      continue;
    }
    const stats = name.endsWith('_thumb.png') ? undefined : statOf(path);
    if (stats)
      files.push({
        name,
        path,
        size: stats.size,
        mtime: stats.mtimeMs,
        ...owner,
        origin,
        category: category ?? 'other',
      });
  }
  return files;
}
