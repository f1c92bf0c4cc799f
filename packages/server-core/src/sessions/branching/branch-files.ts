import { constants, copyFile, mkdir, readdir } from 'node:fs/promises';
import { dirname, join, relative } from 'node:path';
import { mapTexts } from '@velto/shared/sessions/bundles/bundle-paths';
import { SESSION_SUBFOLDERS } from '@velto/shared/sessions/paths';
import type { StoredMessage } from '@velto/shared/sessions/types';

/**
 * Gives a branch its own copy of each file of the parent that its messages name, since the parent may be deleted.
 * Answers the messages as they point to the copies. Files of later messages stay behind.
 */
export async function takeFilesAlong(
  messages: readonly StoredMessage[],
  parentFolder: string,
  branchFolder: string,
): Promise<StoredMessage[]> {
  const mentions = new Set<string>();
  mapTexts(messages, (text) => {
    if (text.includes(parentFolder)) mentions.add(text);
    return text;
  });
  const allMentions = [...mentions].join('\n');
  const named = (await filesOf(parentFolder)).filter((path) => allMentions.includes(path));
  const copies = named.map((path) => [path, join(branchFolder, relative(parentFolder, path))] as const);
  for (const [path, copy] of copies) {
    await mkdir(dirname(copy), { recursive: true });
    await copyFile(path, copy, constants.COPYFILE_FICLONE);
  }
  const pointToCopies = (text: string) =>
    mentions.has(text) ? copies.reduce((changed, [path, copy]) => changed.replaceAll(path, () => copy), text) : text;
  return mapTexts(messages, pointToCopies) as StoredMessage[];
}

/** Without links, which could lead anywhere. */
async function filesOf(sessionFolder: string): Promise<string[]> {
  const list = (name: string) =>
    readdir(join(sessionFolder, name), { recursive: true, withFileTypes: true }).catch(() => []);
  const entries = (await Promise.all(SESSION_SUBFOLDERS.map(list))).flat();
  return entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name));
}
