import { lstatSync, readdirSync, type Dirent, type Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '@velto/core/attempt';

const pathOf = ({ parentPath, name }: Dirent) => join(parentPath, name);

/** Windows marks what OneDrive keeps much like a link, and Node tells the two apart only when it looks at the thing. */
const isUnsure = (entry: Dirent) => process.platform === 'win32' && entry.isSymbolicLink();

function correct(entry: Dirent, stats: Stats | undefined): Dirent {
  if (!stats || stats.isSymbolicLink()) return entry;
  const [isFile, isDirectory] = [stats.isFile(), stats.isDirectory()];
  return Object.assign(entry, {
    isSymbolicLink: () => false,
    isFile: () => isFile,
    isDirectory: () => isDirectory,
  });
}

/** What lies in a folder, each with its kind. */
export const readEntries = (folder: string): Dirent[] =>
  readdirSync(folder, { withFileTypes: true }).map((entry) =>
    isUnsure(entry)
      ? correct(
          entry,
          attempt(() => lstatSync(pathOf(entry))),
        )
      : entry,
  );

/** The same while others are served. */
export async function listEntries(folder: string): Promise<Dirent[]> {
  const look = async (entry: Dirent) => correct(entry, await lstat(pathOf(entry)).catch(() => undefined));
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.some(isUnsure)
    ? Promise.all(entries.map((entry) => (isUnsure(entry) ? look(entry) : entry)))
    : entries;
}

/** Also what lies in the folders below it. Links are not followed. */
export async function* walkEntries(folder: string): AsyncGenerator<Dirent> {
  for (const entry of await listEntries(folder)) {
    yield entry;
    if (entry.isDirectory()) yield* walkEntries(pathOf(entry));
  }
}
