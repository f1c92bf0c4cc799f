import { readdirSync, statSync, type Dirent, type Stats } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { PackedFiles } from '@velto/shared/protocol/packed-files';
import type { SessionFile } from '@velto/shared/protocol/sessions';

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

interface SessionFolder {
  folder: string;
  sessionId: string;
  sessionTitle?: string;
}

/** Other clients get their turn after this long. */
const STRETCH_MS = 10;

function statOf(path: string): Stats | undefined {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

/**
 * The same files for the workspace's list, folder by folder. Read synchronously, in short stretches: each
 * trip through the thread pool costs more than the call itself, and a workspace has thousands of folders.
 */
export async function listWorkspaceFiles(
  sessions: readonly SessionFolder[],
  onUnreadable: (sessionId: string, error: unknown) => void,
): Promise<PackedFiles[]> {
  const found: PackedFiles[] = [];
  // The category is the first folder on the way down. The list grows while it is walked.
  const folders: (SessionFolder & { category?: string })[] = [...sessions];
  let pauseAt = performance.now() + STRETCH_MS;
  const pause = async () => {
    await setImmediate();
    pauseAt = performance.now() + STRETCH_MS;
  };
  const entriesOf = ({ folder, sessionId }: SessionFolder): Dirent[] => {
    try {
      return readdirSync(folder, { withFileTypes: true }).filter(isShown);
    } catch (error) {
      onUnreadable(sessionId, error);
      return [];
    }
  };
  for (const place of folders) {
    const { folder, sessionId, sessionTitle, category = 'other' } = place;
    const origin = category === 'attachments' ? 'upload' : 'generated';
    const prefix = folder + sep;
    const files: PackedFiles['files'] = [];
    if (performance.now() > pauseAt) await pause();
    for (const entry of entriesOf(place)) {
      const { name } = entry;
      const path = prefix + name;
      if (entry.isDirectory()) {
        // The engine's own records, two for every chat, would crowd out what the user looks for.
        if (place.category || name !== 'meta')
          folders.push({ ...place, folder: path, category: place.category ?? name });
        continue;
      }
      const stats = name.endsWith('_thumb.png') ? undefined : statOf(path);
      if (stats?.isFile()) files.push([name, stats.size, stats.mtimeMs]);
      if (performance.now() > pauseAt) await pause();
    }
    if (files.length > 0) found.push({ prefix, sessionId, sessionTitle, origin, category, files });
  }
  return found;
}
