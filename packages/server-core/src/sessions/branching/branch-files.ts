import { constants, copyFile, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { normalizePath } from '@velto/core/paths';
import { mapTexts } from '@velto/shared/sessions/bundles/bundle-paths';
import { SESSION_SUBFOLDERS } from '@velto/shared/sessions/paths';
import type { StoredMessage } from '@velto/shared/sessions/types';
import { listEntries } from '@velto/shared/utils/disk/entries';
import { createPauses } from '@velto/shared/utils/pauses';

/**
 * Gives a branch its own copy of each file of the parent that its messages name, since the parent may be deleted.
 * Answers the messages as they point to the copies. Files of later messages stay behind.
 */
export async function takeFilesAlong(
  messages: readonly StoredMessage[],
  parentFolder: string,
  branchFolder: string,
): Promise<StoredMessage[]> {
  // On Windows either slash may stand anywhere in a path.
  const spellings = [...new Set([parentFolder, normalizePath(parentFolder)])];
  const found = await Promise.all(SESSION_SUBFOLDERS.map((name) => filesBelow(join(parentFolder, name))));
  const paths = found.flat().map((path) => path.slice(parentFolder.length));
  const files = new Map(paths.map((path) => [normalizePath(path), path]));
  const lengths = [...new Set(Array.from(paths, ({ length }) => length))];
  const named = new Set<string>();
  // Looks up what follows the folder's name. To look for each file in each text would hold up the server for seconds.
  const pointToCopies = (whole: string) =>
    spellings.reduce((text, folder) => {
      const findAt = (start: number) =>
        lengths.flatMap((length) => files.get(normalizePath(text.slice(start, start + length))) ?? []);
      return text.replaceAll(folder, (_folder, at: number) => {
        const found = findAt(at + folder.length);
        for (const path of found) named.add(path);
        return found.length > 0 ? branchFolder : folder;
      });
    }, whole);
  const pause = createPauses();
  const changed: StoredMessage[] = [];
  for (const message of messages) {
    changed.push(mapTexts(message, pointToCopies) as StoredMessage);
    await pause();
  }
  for (const path of named) {
    const copy = join(branchFolder, path);
    await mkdir(dirname(copy), { recursive: true });
    await copyFile(parentFolder + path, copy, constants.COPYFILE_FICLONE);
  }
  return changed;
}

/** Without links, which could lead anywhere. */
async function filesBelow(folder: string): Promise<string[]> {
  const entries = await listEntries(folder).catch(() => []);
  const files = entries.map((entry) => {
    const path = join(folder, entry.name);
    return entry.isDirectory() ? filesBelow(path) : entry.isFile() ? [path] : [];
  });
  return (await Promise.all(files)).flat();
}
