import { closeSync, existsSync, openSync, readSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { readTextFile, stampOfFile } from '../utils/disk/files.ts';
import { FILE_FORMS, type Form } from './forms.ts';

/**
 * Holds what can't lie in its usual place, because the folder has something else under that name. Not ".velto": in a
 * home folder that is the application's own.
 */
export const OWN_FOLDER = '.velto-workspace';

export type WorkspaceFile = keyof typeof FILE_FORMS;

export const isWorkspaceFile = (name: string): name is WorkspaceFile => Object.hasOwn(FILE_FORMS, name);

/** By path, what was found when the file last changed. */
const judged = new Map<string, { stamp: string; isOurs: boolean }>();

/** False for a missing file. */
export function isFileOfForm(path: string, form: Form, name = ''): boolean {
  const stamp = stampOfFile(path);
  if (!stamp) return false;
  const known = judged.get(path);
  if (known?.stamp === stamp) return known.isOurs;
  const text = attempt(() => (path.includes('.jsonl') ? readFirstLine(path) : readTextFile(path)));
  const isOurs = text !== undefined && form(text, name);
  judged.set(path, { stamp, isOurs });
  return isOurs;
}

/** Where the workspace keeps the file: the same at every start, whatever others do with theirs. */
export function placeOf(root: string, name: WorkspaceFile): string {
  const [usual, own] = [join(root, name), join(root, OWN_FOLDER, name)];
  if (stampOfFile(usual)) return isFileOfForm(usual, FILE_FORMS[name]) ? usual : own;
  return stampOfFile(own) || isFile(dirname(usual)) ? own : usual;
}

/** The same for the folder of one kind of record, in whose place there may be a file. */
export function folderOf(root: string, name: string): string {
  const [usual, own] = [join(root, name), join(root, OWN_FOLDER, name)];
  return isFile(usual) || existsSync(own) ? own : usual;
}

/** Undefined for what can't be read, such as a folder. */
function attempt<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

const isFile = (path: string) => attempt(() => statSync(path).isFile()) ?? false;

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
