import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { SessionFile, WorkspaceFile } from '@velto/shared/protocol/sessions';

/** Null for what an agent removed since it was listed, and for links that lead nowhere. */
const sizeOf = (path: string): Promise<number | null> =>
  stat(path).then(
    ({ size }) => size,
    () => null,
  );

/** The files of a session as its file browser shows them: folders first, empty and hidden ones left out. */
export async function scanSessionDirectory(folder: string): Promise<SessionFile[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  const shown = entries.filter(({ name }) => name !== 'session.jsonl' && !name.startsWith('.'));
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

const flatten = (nodes: SessionFile[]): SessionFile[] =>
  nodes.flatMap((node) => (node.children ? flatten(node.children) : [node]));

interface Owner {
  sessionId: string;
  sessionTitle?: string;
  folder: string;
}

/** The same files as entries of the workspace's list. */
export function toWorkspaceFiles(
  tree: SessionFile[],
  { sessionId, sessionTitle, folder }: Owner,
): Promise<WorkspaceFile[]> {
  const files = flatten(tree).filter(({ name }) => !name.endsWith('_thumb.png'));
  return Promise.all(
    files.map(async ({ name, path, size = 0 }) => {
      const relative = path.startsWith(folder) ? path.slice(folder.length).replace(/^[\\/]+/, '') : name;
      const [first = 'other', ...rest] = relative.split(/[\\/]/);
      const category = rest.length ? first : 'other';
      const mtime = await stat(path).then(
        ({ mtimeMs }) => mtimeMs,
        () => undefined,
      );
      const origin = category === 'attachments' ? 'upload' : 'generated';
      return { name, path, size, mtime, sessionId, sessionTitle, origin, category } satisfies WorkspaceFile;
    }),
  );
}
