import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isDeviceName, isPathSegment } from '@velto/core/path-segment';
import { ICON_EXTENSIONS } from '../icons/constants.ts';
import { TEMPORARY_FILE_PATTERN } from '../utils/disk/files.ts';
import { isFreeFolder, namesIn } from '../utils/disk/names-in.ts';
import { noteRead } from '../utils/disk/read-in-step.ts';
import { removeLargeWorkspaceFolder, removeWorkspaceFolder, type Removal } from '../utils/disk/remove-folder.ts';
import { isWorkspaceAway } from '../utils/disk/workspace-presence.ts';
import {
  canvasForm,
  colleagueForm,
  flowForm,
  projectForm,
  sessionForm,
  sourceForm,
  taskForm,
  type Form,
} from './forms.ts';
import { folderOf, isFileOfForm } from './places.ts';

interface Kind {
  /** Of the workspace, with a folder for each record. */
  folder: string;
  /** Makes a folder a record. */
  file: string;
  form: Form;
  /** Names that nobody else gives to a folder: those need no look inside. */
  ownNames?: RegExp;
  /**
   * What goes with the file when the record is deleted. The rest is the user's, who may have had the folder before.
   * Without it, all in the folder belongs to the record.
   */
  parts?: string;
}

const anyForm: Form = () => true;

const pictures = (name: string) => ICON_EXTENSIONS.map((extension) => name + extension).join(' ');

const KINDS = {
  project: { folder: 'projects', file: 'config.json', form: projectForm, parts: 'MEMORY.md assets' },
  source: {
    folder: 'sources',
    file: 'config.json',
    form: sourceForm,
    parts: `guide.md permissions.json .credential-cache.json templates ${pictures('icon')}`,
  },
  session: {
    folder: 'sessions',
    file: 'session.jsonl',
    form: sessionForm,
    ownNames: /^\d{6}-[a-z]+-[a-z]+(?:-[0-9a-f]+)?$/,
  },
  skill: { folder: 'skills', file: 'SKILL.md', form: anyForm },
  flow: { folder: 'flows', file: 'flow.yaml', form: flowForm, parts: 'runs' },
  task: { folder: 'tasks', file: 'task.yaml', form: taskForm, parts: 'runs' },
  colleague: {
    folder: 'colleagues',
    file: 'colleague.json',
    form: colleagueForm,
    parts: pictures('avatar'),
  },
  canvas: {
    folder: 'canvases',
    file: 'canvas.json',
    form: canvasForm,
    ownNames: /^[0-9a-f]{16}$/,
    parts: 'canvas.unrepaired.json canvas.binned.json blocks assets code runs.jsonl assistant.json .gitignore',
  },
} as const satisfies Record<string, Kind>;

export type RecordKind = keyof typeof KINDS;

/** The folder that holds a folder for each record of the kind. */
export const getRecordsPath = (root: string, kind: RecordKind): string => folderOf(root, KINDS[kind].folder);

export const kindIn = (folder: string): RecordKind | undefined =>
  (Object.keys(KINDS) as RecordKind[]).find((kind) => KINDS[kind].folder === folder);

/** Whether only we give such a name to a folder. */
export const isOwnName = (kind: RecordKind, name: string): boolean =>
  (KINDS[kind] as Kind).ownNames?.test(name) ?? false;

/** Whether there is a record of this name, sound or with a slip in it. What others keep under such a name is none. */
export function isRecordOurs(root: string, kind: RecordKind, name: string, file: string = KINDS[kind].file): boolean {
  if (!isPathSegment(name)) return false;
  const path = join(getRecordsPath(root, kind), name, file);
  return isFileOfForm(path, isOwnName(kind, name) ? anyForm : KINDS[kind].form, name);
}

/** Whether somebody else's file stands where the record's would be. */
export const isRecordForeign = (root: string, kind: RecordKind, name: string): boolean =>
  existsSync(join(getRecordsPath(root, kind), name, KINDS[kind].file)) && !isRecordOurs(root, kind, name);

/** Hidden folders are an import that still runs or was cut off. */
export const listRecords = (root: string, kind: RecordKind): string[] =>
  namesIn(getRecordsPath(root, kind)).filter((name) => !name.startsWith('.') && isRecordOurs(root, kind, name));

/** The name itself, else the first of "name-2", "name-3" and so on that nothing has, whosever it is. */
export function findFreeName(root: string, kind: RecordKind, wanted: string, isTaken = (_name: string) => false) {
  const folder = getRecordsPath(root, kind);
  const isFree = (name: string) => !isTaken(name) && !isDeviceName(name) && isFreeFolder(join(folder, name));
  let name = wanted;
  for (let number = 2; !isFree(name); number++) name = `${wanted}-${number}`;
  // Another computer may take it in this very moment.
  noteRead(join(folder, name, KINDS[kind].file), null);
  return name;
}

/** Whether a file or folder beside a record's file belongs to it. Copies of damaged files bear their names. */
export function isPartOf(kind: RecordKind, name: string): boolean {
  const { file, parts }: Kind = KINDS[kind];
  const own = [file, ...(parts?.split(' ') ?? [])];
  return !parts || own.includes(name.replace(/\.unreadable-\d+$/, '')) || TEMPORARY_FILE_PATTERN.test(name);
}

const removalOf = (root: string, kind: RecordKind, name: string): Removal => ({
  root,
  folder: join(getRecordsPath(root, kind), name),
  mainFile: KINDS[kind].file,
  isPart: (part) => isPartOf(kind, part),
});

/** With its drive away, a record only seems to be gone, and removing it has to fail. */
const isToRemove = (root: string, kind: RecordKind, name: string) =>
  isPathSegment(name) && (isRecordOurs(root, kind, name) || !existsSync(root) || isWorkspaceAway(root));

/** False when there is none of this name. Throws with the folder and the reason when it can't be removed. */
export function removeRecord(root: string, kind: RecordKind, name: string): boolean {
  const isOurs = isToRemove(root, kind, name);
  if (isOurs) removeWorkspaceFolder(removalOf(root, kind, name));
  return isOurs;
}

/** The same where there may be thousands of files. */
export async function removeLargeRecord(root: string, kind: RecordKind, name: string): Promise<boolean> {
  const isOurs = isToRemove(root, kind, name);
  if (isOurs) await removeLargeWorkspaceFolder(removalOf(root, kind, name));
  return isOurs;
}
