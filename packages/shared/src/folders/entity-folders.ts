/*
 * Manages the folders that entities of one kind are filed in, with a separate list for each kind.
 * Membership is stored in the folder, as a list of entity ids, and not with the entity. Each
 * operation gets its file description from one function that refuses an unknown kind, and leaves
 * the list handling to shared helpers.
 */
import { placeOf } from '../workspaces/places.ts';
import { createRecord, deleteRecord, readList, readListForChange, updateRecord, writeList } from './list-file.ts';
import type { FolderFile } from './list-file.ts';
import { isEntityFolderKind } from './types.ts';
import type { CreateFolderInput, EntityFolderKind, FolderPatch, LoadedEntityFolder } from './types.ts';

export function loadEntityFolderConfigs(root: string, kind: EntityFolderKind): LoadedEntityFolder[] {
  return readList<LoadedEntityFolder>(getFile(root, kind)).map(withMembers);
}

export const loadEntityFolders: typeof loadEntityFolderConfigs = loadEntityFolderConfigs;

export function saveEntityFolderConfigs(
  root: string,
  kind: EntityFolderKind,
  folders: readonly LoadedEntityFolder[],
): void {
  writeList(getFile(root, kind), folders);
}

export function createEntityFolder(
  root: string,
  kind: EntityFolderKind,
  input: Pick<CreateFolderInput, 'name' | 'color'>,
): LoadedEntityFolder {
  const folder = { ...createRecord('efold', input), memberIds: [] };
  // The new folder goes to the end. The reading for a change throws where the file holds something
  // other than a list, so that content isn't overwritten.
  writeList(getFile(root, kind), [...readListForChange(getFile(root, kind)), folder]);
  return folder;
}

export function updateEntityFolder(
  root: string,
  kind: EntityFolderKind,
  id: string,
  patch: FolderPatch,
): LoadedEntityFolder {
  return updateRecord<LoadedEntityFolder>(getFile(root, kind), id, 'Entity folder', (folder) => ({
    ...withMembers(folder),
    name: patch.name ?? folder.name,
    ...('color' in patch && { color: patch.color }),
    updatedAt: Date.now(),
  }));
}

export function deleteEntityFolder(root: string, kind: EntityFolderKind, id: string): void {
  // The memberships go with the folder, as they are stored nowhere else here. An unknown id writes
  // nothing.
  deleteRecord(getFile(root, kind), id);
}

/** Files the entity in that folder alone; null, or a folder that does not exist, takes it out of all. */
export function setEntityFolder(root: string, kind: EntityFolderKind, entityId: string, folderId: string | null): void {
  const file = getFile(root, kind);
  const before = readListForChange<LoadedEntityFolder>(file).map(withMembers);
  const after = before.map((folder) => {
    const isTarget = folder.id === folderId;
    // Already right, as a member of the target or a stranger to another folder. Returning the same
    // object matters, because the comparison below goes by identity.
    if (folder.memberIds.includes(entityId) === isTarget) return folder;
    const others = folder.memberIds.filter((id) => id !== entityId);
    // Moving x from A [x] to B [y] gives A [] and B [y, x], and both get a new time.
    return { ...folder, memberIds: isTarget ? [...others, entityId] : others, updatedAt: Date.now() };
  });
  // Filing an entity where it already is changes no folder, and the file isn't written.
  if (after.some((folder, index) => folder !== before[index])) writeList(file, after);
}

function getFile(root: string, kind: EntityFolderKind): FolderFile {
  // The kind comes from a client and becomes part of a path.
  if (!isEntityFolderKind(kind)) throw new Error(`Invalid entity folder kind: ${String(kind)}`);
  const name = `${kind}-folders.json` as const;
  return { path: placeOf(root, name), reader: 'loadEntityFolderConfigs', name };
}

function withMembers(folder: LoadedEntityFolder): LoadedEntityFolder {
  // Gives a folder without a usable member list an empty one, so that callers can search it
  // directly.
  return Array.isArray(folder.memberIds) ? folder : { ...folder, memberIds: [] };
}
