import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { createLogger } from '../utils/debug.ts';
import { readTextFile } from '../utils/disk/files.ts';
import { appendLinesSync } from '../utils/disk/json-lines.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { findRepository } from '../utils/disk/repository.ts';
import { normalizePath } from '../utils/paths.ts';
import { FILE_FORMS } from './forms.ts';
import { getWorkspaceSessionsPath } from './paths.ts';
import { isFileOfForm, placeOf, type WorkspaceFile } from './places.ts';
import { getRecordsPath, listRecords } from './records.ts';

/*
 * What git doesn't see of a workspace that lies in a repository: all that agents read, were given or answered. It can
 * hold keys and private words, and must outlive a stash, a clean-up and a change of branch. What people define is
 * theirs to share. The repository's own ignore files stay as they are.
 */

const log = createLogger('git-ignore');

const CHATS = '/[0-9][0-9][0-9][0-9][0-9][0-9]-*/';

/** A project may have a folder of this name for its own files. With the slash, a search in a chat's folder still works. */
const IN_SESSIONS = `# Chats can hold keys and private words, and must outlive a stash, a clean-up and a change of branch.
# To keep them in git all the same, delete this file and commit them.
/.gitignore
${CHATS}
`;

const IN_RECORDS = `# What agents read and answered can hold keys and private words.
# To keep it in git all the same, empty this file.
*
`;

const IN_OWN_FOLDER = `/.gitignore
/*.jsonl
`;

/** An ignore file that is there already is somebody's choice. */
function writeIgnoreFile(folder: string, text: string): void {
  const path = join(folder, '.gitignore');
  if (existsSync(path)) return;
  const made = makeFolder(folder);
  try {
    writeFileSync(path, text);
  } catch (error) {
    // Left behind by a full drive, it would count as made, and what comes after it would get into git.
    rmSync(made ?? path, { recursive: true, force: true });
    throw error;
  }
}

/** Whoever has chats in git already goes on finding new ones there; a clone without any begins with none. */
export function makeSessionsFolder(rootPath: string): string {
  const folder = getWorkspaceSessionsPath(rootPath);
  if (!existsSync(folder)) writeIgnoreFile(folder, IN_SESSIONS);
  return folder;
}

/** Before a chat gets its folder. Where the folder above is the project's own, each hides itself. */
export function hideNewChat(folder: string): void {
  if (existsSync(folder)) return;
  const above = dirname(folder);
  const isHidden = readTextFile(join(above, '.gitignore'))?.includes(CHATS);
  if (!isHidden && !hasChatsInGit(above)) writeIgnoreFile(folder, IN_RECORDS);
}

function hasChatsInGit(folder: string): boolean {
  const repository = findRepository(folder);
  const index = repository && join(repository.ownFolder, 'index');
  if (!index || !existsSync(index)) return false;
  return /sessions\/\d{6}-[a-z]+-[a-z]+[^/]*\/session\.jsonl/.test(readFileSync(index, 'latin1'));
}

/** For a folder that holds nothing but a canvas, or the runs of a flow or a task. */
export const hideFolder = (folder: string): void => writeIgnoreFile(folder, IN_RECORDS);

type LogFile = Extract<WorkspaceFile, `${string}.jsonl`>;

const isLog = (name: string): name is LogFile => name.endsWith('.jsonl');

/** For who is about to append to it. The folder of a workspace whose drive is away must not be made anew. */
export function logPlaceOf(root: string, name: LogFile): string {
  const path = placeOf(root, name);
  if (!existsSync(root)) return path;
  try {
    if (path === join(root, name)) excludeFile(path);
    else writeIgnoreFile(dirname(path), IN_OWN_FOLDER);
  } catch (error) {
    log.warn(`Git may see ${path}:`, error);
  }
  return path;
}

/** In the workspace's folder there is no ignore file of ours. This list is only for this copy of the repository. */
function excludeFile(path: string): void {
  const repository = findRepository(dirname(path));
  if (!repository) return;
  const inside = join(repository.inside, basename(path));
  const pattern = `/${normalizePath(inside).replaceAll(/[\\*?[]/g, String.raw`\$&`)}`;
  const list = join(repository.sharedFolder, 'info', 'exclude');
  if (readTextFile(list)?.split(/\r?\n/).includes(pattern)) return;
  makeFolder(dirname(list));
  appendLinesSync(list, [pattern]);
}

/** For what was there before the repository, or was written by an older version. */
export function hideFromGit(root: string): void {
  if (!existsSync(root) || !findRepository(root)) return;
  for (const name of Object.keys(FILE_FORMS).filter(isLog)) {
    if (isFileOfForm(placeOf(root, name), FILE_FORMS[name])) logPlaceOf(root, name);
  }
  const runs = (['flow', 'task'] as const).flatMap((kind) =>
    listRecords(root, kind).map((slug) => join(getRecordsPath(root, kind), slug, 'runs')),
  );
  const canvases = listRecords(root, 'canvas').map((id) => join(getRecordsPath(root, 'canvas'), id));
  for (const folder of [...runs, ...canvases]) if (existsSync(folder)) hideFolder(folder);
}
