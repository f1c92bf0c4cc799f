import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createLogger } from '../utils/debug.ts';
import { readTextFile } from '../utils/disk/files.ts';
import { findGitFolder } from '../utils/disk/git-folder.ts';
import { appendLinesSync, readLines } from '../utils/disk/json-lines.ts';
import { makeFolder } from '../utils/disk/make-folder.ts';
import { namesIn } from '../utils/disk/names-in.ts';
import { requireWorkspacePresent } from '../utils/disk/workspace-presence.ts';
import { FILE_FORMS } from './forms.ts';
import { getWorkspaceSessionsPath } from './paths.ts';
import { isFileOfForm, isLog, OWN_FOLDER, placeOf, type LogFile } from './places.ts';
import { getRecordsPath, isRecordOurs, type RecordKind } from './records.ts';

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

/** Which names are no longer free: of cards and drafts, which git doesn't see either. */
const IN_COLLEAGUES = `/.gitignore
/.deleted.json
`;

/** The workspace's picture is a setting, too. */
const IN_OWN_FOLDER = `/.gitignore
/config.json
/icon.*
/*.jsonl
`;
const BY_OLDER_VERSIONS = ['/.gitignore\n/*.jsonl\n', '/.gitignore\n/config.json\n/*.jsonl\n'];

/** An ignore file that is there already is somebody's choice. */
function writeIgnoreFile(folder: string, text: string): void {
  const path = join(folder, '.gitignore');
  if (existsSync(path) && !BY_OLDER_VERSIONS.includes(readTextFile(path) ?? '')) return;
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
  const gitFolder = findGitFolder(folder);
  const index = gitFolder && join(gitFolder, 'index');
  if (!index || !existsSync(index)) return false;
  return /sessions\/\d{6}-[a-z]+-[a-z]+[^/]*\/session\.jsonl\0/.test(readFileSync(index, 'latin1'));
}

/** For a folder that holds nothing but a canvas, or the runs of a flow or a task. */
export const hideFolder = (folder: string): void => writeIgnoreFile(folder, IN_RECORDS);

/** Before it is noted who was deleted. */
export const hideDeletedColleagues = (root: string): void =>
  writeIgnoreFile(getRecordsPath(root, 'colleague'), IN_COLLEAGUES);

/** Before the workspace's own settings come to lie in our folder. */
export const hideOwnSettings = (root: string): void => writeIgnoreFile(join(root, OWN_FOLDER), IN_OWN_FOLDER);

/**
 * For who is about to append to it. Throws when the workspace is away: its folder must not be made anew, nor what lies
 * in its place now get its logs.
 */
export function logPlaceOf(root: string, name: LogFile): string {
  requireWorkspacePresent(root);
  const path = placeOf(root, name);
  try {
    if (existsSync(root)) writeIgnoreFile(join(root, OWN_FOLDER), IN_OWN_FOLDER);
  } catch (error) {
    log.warn(`Git may see ${path}:`, error);
  }
  return path;
}

/**
 * For what an older version has written, also if the folder only becomes a repository later on. That version may run on
 * the same folder as well, and then begins its logs anew in the old place.
 */
export function hideFromGit(root: string): void {
  for (const name of Object.keys(FILE_FORMS).filter(isLog)) {
    if (isFileOfForm(join(root, name), FILE_FORMS[name])) takeOverLog(root, name);
  }
  const hideIn = (kind: RecordKind, inside = '') => {
    for (const name of namesIn(getRecordsPath(root, kind))) {
      const folder = join(getRecordsPath(root, kind), name, inside);
      const isOpen = existsSync(folder) && !existsSync(join(folder, '.gitignore'));
      if (isOpen && isRecordOurs(root, kind, name)) hideFolder(folder);
    }
  };
  hideIn('flow', 'runs');
  hideIn('task', 'runs');
  hideIn('canvas');
  if (existsSync(join(getRecordsPath(root, 'colleague'), '.deleted.json'))) hideDeletedColleagues(root);
  const sessions = getWorkspaceSessionsPath(root);
  const isOpen = existsSync(sessions) && !existsSync(join(sessions, '.gitignore'));
  // Others name their folders by the day too.
  const hasOnlyChats = () =>
    namesIn(sessions).every((name) => name.startsWith('.') || isRecordOurs(root, 'session', name));
  if (isOpen && hasOnlyChats() && !hasChatsInGit(sessions)) writeIgnoreFile(sessions, IN_SESSIONS);
}

function takeOverLog(root: string, name: LogFile): void {
  const [before, now] = [join(root, name), join(root, OWN_FOLDER, name)];
  writeIgnoreFile(dirname(now), IN_OWN_FOLDER);
  if (!existsSync(now)) return renameSync(before, now);
  // Git may have brought back a file that was taken over already.
  const known = new Set(readLines(now));
  appendLinesSync(
    now,
    [...readLines(before)].filter((line) => !known.has(line)),
  );
  rmSync(before);
}
