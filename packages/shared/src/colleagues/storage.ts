/*
 * Keeps the colleagues of a workspace on disk, a folder for each with a JSON file and perhaps an
 * avatar in it. Reading passes the stored JSON through a lenient schema and then through tidy.
 * Creating, updating and setting an avatar all end in writeColleague, which applies the same two
 * steps before it saves. A list of deleted ids lies beside the folders and is consulted when a new
 * id is chosen.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { extname, isAbsolute, join } from 'node:path';
import { z } from 'zod';
import { compact } from '../utils/compact.ts';
import { requireStorableId } from '../air/storage/paths.ts';
import { atomicWriteFileSync, tryReadJsonFileSync } from '../utils/disk/files.ts';
import { trySaving, writeJsonFile } from '../utils/disk/json-store.ts';
import { namesIn } from '../utils/disk/names-in.ts';
import { notePassedOverFile } from '../utils/disk/passed-over-files.ts';
import { isRecord } from '../utils/is-record.ts';
import { cutName } from '../utils/read-name.ts';
import { hideDeletedColleagues } from '../workspaces/git-ignore.ts';
import { openPath } from '../workspaces/inside.ts';
import { findFreeName, getRecordsPath, isRecordOurs, listRecords, removeRecord } from '../workspaces/records.ts';
import { AVATAR_EXTENSIONS, COLLEAGUE_VERSION, type Colleague, type ColleaguePatch } from './types.ts';

const COLLEAGUE_FILE = 'colleague.json';
const MAX_SLUG_LENGTH = 40;

const text = z.string().optional().catch(undefined);
const list = z.array(z.string()).catch([]);
/**
 * Only a value that is no object or has no text as its name fails the parse; other malformed
 * fields fall back to a default. One bad entry empties its whole list, and one step without a
 * prompt drops all steps. The object is loose, so keys not named here, such as bornFrom, survive
 * reading and writing.
 */
const Stored = z.looseObject({
  version: z.number().catch(COLLEAGUE_VERSION),
  name: z.string(),
  role: z.string().catch(''),
  icon: text,
  instructions: text,
  model: text,
  llmConnection: text,
  steps: z
    .array(z.object({ blockId: z.string().catch(''), prompt: z.string() }))
    .optional()
    .catch(undefined),
  sources: list,
  skills: list,
  files: list,
  flows: list,
  automations: list,
  createdAt: z.number().catch(0),
  updatedAt: z.number().catch(0),
});

/** What is optional is absent rather than empty. */
function tidy(stored: z.output<typeof Stored>, id: string): Colleague {
  // The id of the caller replaces any id in the stored data. Sources, skills and files stay as
  // empty lists, since the type requires them.
  return compact({
    ...stored,
    id,
    name: cutName(stored.name.trim()),
    role: cutName(stored.role.trim()),
    icon: stored.icon || undefined,
    instructions: stored.instructions?.trim() || undefined,
    model: stored.model || undefined,
    llmConnection: stored.llmConnection || undefined,
    flows: stored.flows.length > 0 ? stored.flows : undefined,
    automations: stored.automations.length > 0 ? stored.automations : undefined,
  });
}

const folderOf = (root: string, id: string) => join(getRecordsPath(root, 'colleague'), requireStorableId(id));
const fileOf = (root: string, id: string) => join(folderOf(root, id), COLLEAGUE_FILE);
const deletedIdsFile = (root: string) => join(getRecordsPath(root, 'colleague'), '.deleted.json');

/** Cards, drafts and schedules still mention them, and must not call up somebody else. */
const readDeletedIds = (root: string): string[] => list.parse(tryReadJsonFileSync(deletedIdsFile(root)));

export const listColleagueIds = (root: string): string[] => listRecords(root, 'colleague').toSorted();

export function colleagueSlug(root: string, name: string): string {
  // A bracket would end the mention that it stands in.
  const words = name.toLowerCase().replace(/[\s/\\:*?"<>|.[\]\p{Cc}-]+/gu, '-');
  // "Dr. Ada / Ops" becomes "dr-ada-ops". The last replace has to follow the cut, which can leave
  // a hyphen at the end or split a surrogate pair. A name with nothing usable in it falls back to
  // "colleague".
  const base =
    words
      .replace(/^-/, '')
      .slice(0, MAX_SLUG_LENGTH)
      .replace(/-$|\p{Surrogate}$/u, '') || 'colleague';
  const deleted = readDeletedIds(root);
  return findFreeName(root, 'colleague', base, (id) => deleted.includes(id));
}

const LISTS = ['sources', 'skills', 'files'] as const;

/** Something else in the place of a list reads as an empty one. */
function hasLists(root: string, id: string): boolean {
  // Looks at the raw JSON again, because the schema has already turned a malformed list into an
  // empty one and so hides the damage.
  const stored = tryReadJsonFileSync(fileOf(root, id));
  return isRecord(stored) && LISTS.every((name) => stored[name] === undefined || Array.isArray(stored[name]));
}

/** Null for a damaged file too; its id stays taken, so it is never written over. */
export function readColleague(root: string, id: string): Colleague | null {
  if (!isRecordOurs(root, 'colleague', requireStorableId(id))) return null;
  const stored = Stored.safeParse(tryReadJsonFileSync(fileOf(root, id))).data;
  // A file with only a malformed list is noted and still returned; one that fails the parse is
  // noted and gives null.
  if (!stored || !hasLists(root, id)) notePassedOverFile(fileOf(root, id));
  if (!stored) return null;
  const files = stored.files.map((path) => (isAbsolute(path) ? openPath(root, path) : path));
  return tidy({ ...stored, files }, id);
}

export function requireColleague(root: string, id: string): Colleague {
  const colleague = readColleague(root, id);
  if (!colleague) throw new Error(`Colleague "${id}" not found`);
  return colleague;
}

/**
 * A colleague that can't be read drops out of the list instead of failing it, as flatMap turns an
 * empty array into nothing.
 */
export const listColleagues = (root: string): Colleague[] =>
  listColleagueIds(root).flatMap((id) => readColleague(root, id) ?? []);

export function writeColleague(root: string, colleague: ColleaguePatch & { id: string }): Colleague {
  if (!colleague.name?.trim()) throw new Error('A colleague needs a name.');
  // The parse fills in the lists and the role that a patch may lack, so the returned colleague is
  // complete and is the same object that gets saved.
  const written = tidy(Stored.parse(colleague), colleague.id);
  writeJsonFile(fileOf(root, colleague.id), written, isRecord);
  return written;
}

export function createColleague(root: string, request: ColleaguePatch, now = Date.now()): Colleague {
  // A missing name still gets a slug here, but writeColleague rejects it before anything is saved.
  const id = colleagueSlug(root, request.name ?? '');
  // Spread after the request, so that a request can't choose its own id, version or times, or
  // claim an origin.
  const fixed = { id, version: COLLEAGUE_VERSION, bornFrom: undefined, createdAt: now, updatedAt: now };
  return writeColleague(root, { ...request, ...fixed });
}

export function updateColleague(root: string, id: string, patch: ColleaguePatch, now = Date.now()): Colleague {
  const current = requireColleague(root, id);
  const { version, bornFrom, createdAt } = current;
  // The order matters: the patch overrides the current values, and the fixed fields override the
  // patch. An undefined entry in the patch keeps the current value, while an empty one replaces it
  // and is then removed by tidy: { icon: '' } deletes the icon, { icon: undefined } leaves it.
  return writeColleague(root, { ...current, ...compact(patch), id, version, bornFrom, createdAt, updatedAt: now });
}

export function deleteColleague(root: string, id: string): void {
  // When no record was removed, the list of deleted ids stays as it is.
  if (!removeRecord(root, 'colleague', requireStorableId(id))) return;
  trySaving(() => {
    hideDeletedColleagues(root);
    writeJsonFile(deletedIdsFile(root), [...readDeletedIds(root), id], Array.isArray);
  });
}

export function setColleagueAvatar(root: string, id: string, picturePath: string): Colleague {
  requireColleague(root, id);
  const extension = extname(picturePath).toLowerCase();
  if (!AVATAR_EXTENSIONS.includes(extension)) throw new Error('That file is not a picture.');
  if (!existsSync(picturePath)) throw new Error('That file is no longer there.');
  const folder = folderOf(root, id);
  const name = `avatar${extension}`;
  // The new one first: the chosen file can be the old picture itself.
  atomicWriteFileSync(join(folder, name), readFileSync(picturePath));
  // The record names the new picture before the old ones go, so a failure in between can't leave
  // it pointing at a removed file.
  const colleague = updateColleague(root, id, { icon: join(folder, name) });
  for (const other of namesIn(folder)) {
    // Compares whole names, so other files in the folder stay.
    const isAvatar = AVATAR_EXTENSIONS.some((ending) => other === `avatar${ending}`);
    if (isAvatar && other !== name) rmSync(join(folder, other), { force: true });
  }
  return colleague;
}
