import { closeSync, existsSync, lstatSync, openSync, readSync, statSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { normalizePath, OWN_FOLDER } from '@velto/core/paths';
import { folderOf, isFile } from '@velto/session-tools-core/workspace-folders';
import { readTextFile, stampOfFile } from '../utils/disk/files.ts';
import { getLastSound } from '../utils/disk/last-sound.ts';
import { FILE_FORMS, type Form, messagingForm } from './forms.ts';

export { folderOf, OWN_FOLDER };

export type WorkspaceFile = keyof typeof FILE_FORMS;

export const isWorkspaceFile = (name: string): name is WorkspaceFile => Object.hasOwn(FILE_FORMS, name);

export type LogFile = Extract<WorkspaceFile, `${string}.jsonl`>;

export const isLog = (name: string): name is LogFile => isWorkspaceFile(name) && name.endsWith('.jsonl');

/** Git hides all that lies here. For what it may want to bring back elsewhere. */
export const LOCAL_FOLDER = `${OWN_FOLDER}/local`;

/** Where a file of ours lies whose usual place is taken. */
export const OTHER_FOLDERS = [LOCAL_FOLDER, OWN_FOLDER] as const;

/** The path inside the workspace, as it would be if nothing had been in the way. */
export function usualPathOf(path: string): string {
  const folder = OTHER_FOLDERS.find((other) => path.startsWith(`${other}/`));
  return folder ? path.slice(folder.length + 1) : path;
}

/**
 * By form and path, what was found when the file last changed. One file can be asked about for several: a workspace can
 * lie where another one keeps a project.
 */
const judged = new WeakMap<Form, Map<string, { stamp: string; isOurs: boolean }>>();

function judgedAs(form: Form) {
  const known = judged.get(form) ?? new Map<string, { stamp: string; isOurs: boolean }>();
  judged.set(form, known);
  return known;
}

/** Of ours only logs grow larger. */
const LARGEST = 64 * 1024 * 1024;

const isLogPath = (path: string) => path.includes('.jsonl');

/** Reading a pipe would hold up everything for good, and somebody's huge file for long. */
function isToRead(path: string): boolean {
  const stats = attempt(() => statSync(path));
  return !stats || (stats.isFile() && (isLogPath(path) || stats.size <= LARGEST));
}

/** False for a missing file. */
export function isFileOfForm(path: string, form: Form, name = ''): boolean {
  const stamp = stampOfFile(path);
  if (!stamp) return false;
  const judgements = judgedAs(form);
  const known = judgements.get(path);
  if (known?.stamp === stamp) return known.isOurs;
  try {
    const read = isLogPath(path) ? readFirstLine : readTextFile;
    const isOurs = isToRead(path) && form(read(path) ?? '', name);
    judgements.set(path, { stamp, isOurs });
    return isOurs;
  } catch {
    // One that can't be read at the moment must not pass for somebody else's, or ours would begin anew elsewhere.
    return true;
  }
}

/** Whether the file is there, and not ours. One that was is so still, though a slip has left nothing to tell it by. */
export const isFileForeign = (root: string, name: WorkspaceFile): boolean =>
  stampOfFile(join(root, name)) !== '' &&
  !isFileOfForm(join(root, name), FILE_FORMS[name]) &&
  getLastSound(join(root, name)) === undefined;

/** What the link leads to may be on a drive that comes back. To write there would replace the link. */
export const isDeadLink = (path: string): boolean =>
  attempt(() => lstatSync(path).isSymbolicLink(), false) && !existsSync(path);

const isToPass = (usual: string) => isFile(dirname(usual)) || isDeadLink(usual) || isDeadLink(dirname(usual));

/** Whether or not there is anything yet. */
export const everyPlaceOf = (root: string, name: WorkspaceFile): string[] =>
  ['', OWN_FOLDER, LOCAL_FOLDER].map((folder) => join(root, folder, name));

/**
 * Where the workspace has the file. There are several when a branch brought one along while another was in use; what
 * they say holds together.
 */
export function placesOf(root: string, name: WorkspaceFile): string[] {
  const [usual, ...others] = everyPlaceOf(root, name);
  const found = others.filter((path) => stampOfFile(path));
  return stampOfFile(usual!) && !isFileForeign(root, name) ? [usual!, ...found] : found;
}

/** Where the workspace keeps the file: the same at every start, whatever others do with theirs. */
export function placeOf(root: string, name: WorkspaceFile): string {
  const [usual, own] = [join(root, name), join(root, OWN_FOLDER, name)];
  // They quote what agents were given, and only a folder of ours can hide them from git. Older versions did not.
  if (isLog(name)) return stampOfFile(own) || !isFileOfForm(usual, FILE_FORMS[name]) ? own : usual;
  return placesOf(root, name)[0] ?? (stampOfFile(usual) || isToPass(usual) ? own : usual);
}

/** Where older versions kept who may write to the workspace's agents from a chat platform. */
export function findMessagingFolder(root: string): string | undefined {
  const folder = join(root, 'messaging');
  return isFileOfForm(join(folder, 'config.json'), messagingForm) ? folder : undefined;
}

/** The same as it stands in texts. */
export const relativePlaceOf = (root: string, name: WorkspaceFile): string =>
  normalizePath(relative(root, placeOf(root, name)));

export const RECORD_FOLDERS = ['sources', 'skills', 'sessions', 'projects', 'flows', 'tasks', 'colleagues', 'canvases'];

/** What is not where guides and people look for it, by its place inside the workspace. */
export function listMovedPlaces(root: string): string[] {
  const files = (Object.keys(FILE_FORMS) as WorkspaceFile[]).filter((name) => name.endsWith('.json'));
  const folders = RECORD_FOLDERS.filter((name) => folderOf(root, name) !== join(root, name));
  const places = [
    ...files.map((name) => relativePlaceOf(root, name)),
    ...folders.map((name) => `${OWN_FOLDER}/${name}`),
  ];
  return places.filter((place) => place.startsWith(OWN_FOLDER));
}

const FIRST_BYTES = 4096;

/** Of a long line only its start. */
function readFirstLine(path: string): string {
  const file = openSync(path, 'r');
  try {
    const start = Buffer.alloc(FIRST_BYTES);
    return start.toString('utf8', 0, readSync(file, start)).split('\n', 1)[0]!;
  } finally {
    closeSync(file);
  }
}
