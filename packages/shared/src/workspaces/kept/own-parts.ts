import { join, relative } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { readEntries } from '../../utils/disk/entries.ts';
import { normalizePath } from '../../utils/paths.ts';
import { FILE_FORMS } from '../forms.ts';
import { isFileForeign, isWorkspaceFile, OWN_FOLDER, RECORD_FOLDERS, usualPathOf } from '../places.ts';
import { isPartOf, isRecordOurs, kindIn } from '../records.ts';

/*
 * A workspace in parts: the folder of a record, such as "sessions/…", or a file of settings. Each is named by its path
 * inside the workspace.
 */

export const PART_FOLDERS = [
  OWN_FOLDER,
  ...RECORD_FOLDERS,
  ...new Set(Object.keys(FILE_FORMS).map((name) => name.split('/')[0]!)),
];

/** Beside the records, they say what git doesn't see. */
const LISTS = ['.gitignore', '.deleted.json'];

const STATUS_ICONS = 'statuses/icons';

/** The part to which a path belongs, whoever owns that; undefined for a path elsewhere. */
export function partOf(root: string, path: string): string | undefined {
  const inside = normalizePath(relative(root, path));
  const usual = usualPathOf(inside);
  const place = inside.slice(0, inside.length - usual.length);
  const isInside = PART_FOLDERS.includes(inside.split('/')[0]!);
  return isInside ? place + usual.split('/').slice(0, 2).join('/') : undefined;
}

/** All there are in a workspace, or in a folder that is laid out like one. */
export function* listParts(root: string, folder = ''): Generator<string> {
  for (const entry of attempt(() => readEntries(join(root, folder)), [])) {
    const path = folder ? `${folder}/${entry.name}` : entry.name;
    if (!PART_FOLDERS.includes(path.split('/')[0]!)) continue;
    if (entry.isDirectory() && !usualPathOf(path).includes('/')) yield* listParts(root, path);
    else yield path;
  }
}

/** A repository may have folders of these names for its own files. */
export function isPartOurs(root: string, part: string): boolean {
  const [folder = '', name = ''] = part.split('/');
  const kind = kindIn(folder);
  if (folder === OWN_FOLDER) return true;
  if (kind) return LISTS.includes(name) || isRecordOurs(root, kind, name);
  const file = part === STATUS_ICONS ? 'statuses/config.json' : part;
  return isWorkspaceFile(file) && !isFileForeign(root, file);
}

/** A readable copy of secrets, which is made anew when it is needed. */
const SECRETS = '.credential-cache.json';

/**
 * Whether what lies in a part, at a path inside it, belongs to it. The rest is the user's, who may have had the folder
 * before.
 */
export function isOwnEntry(part: string, path: string): boolean {
  const kind = kindIn(usualPathOf(part).split('/')[0]!);
  return path !== SECRETS && (!kind || isPartOf(kind, path.split('/')[0]!));
}
