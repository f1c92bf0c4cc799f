/*
 * Stores the folders of sessions, of projects and of entities as lists in files under a root
 * directory. Each public function first builds a descriptor that names the file, then hands it to
 * the list helpers, which do the reading and writing. Loads go through `readList`, which gives an
 * empty list for a damaged file; changes go through helpers that read for a change, so that damage
 * stops them before anything is written. The module holds no state of its own between calls.
 */
import {
  createRecord,
  deleteRecord,
  readList,
  readListForChange,
  updateRecord,
  writeList,
  type FolderFile,
} from './list-file.ts';
import {
  type CreateFolderInput,
  type EntityFolderKind,
  type FolderPatch,
  isEntityFolderKind,
  type LoadedEntityFolder,
  type LoadedFolder,
  type LoadedProjectFolder,
} from './types.ts';

export * from './types.ts';

const sessionFolders = (root: string): FolderFile => ({
  root,
  name: 'folders.json',
  reader: 'loadWorkspaceFolderConfigs',
});

const projectFolders = (root: string): FolderFile => ({
  root,
  name: 'project-folders.json',
  reader: 'loadWorkspaceProjectFolderConfigs',
});

/**
 * An empty result can mean a file that can't be read as well as one without folders, so don't
 * build a new list to save from it; creating uses `readListForChange` instead.
 */
export function loadWorkspaceFolderConfigs(root: string): LoadedFolder[] {
  return readList(sessionFolders(root));
}

export const loadWorkspaceFolders: typeof loadWorkspaceFolderConfigs = loadWorkspaceFolderConfigs;

/**
 * Writes the given list as the whole content: a folder that is missing from it is gone afterwards.
 */
export function saveWorkspaceFolderConfigs(root: string, folders: readonly LoadedFolder[]): void {
  writeList(sessionFolders(root), folders);
}

export function createFolder(root: string, input: CreateFolderInput): LoadedFolder {
  const folder = { ...createRecord('fold', input), projectId: input.projectId ?? null };
  // The read throws on a damaged file before the write begins. The new folder goes to the end, so
  // the order of the list is the order of creation until someone saves another one.
  writeList(sessionFolders(root), [...readListForChange(sessionFolders(root)), folder]);
  return folder;
}

/**
 * Throws 'Folder not found' with the id when no folder has it.
 */
export function updateFolder(root: string, id: string, patch: FolderPatch): LoadedFolder {
  return updateRecord<LoadedFolder>(sessionFolders(root), id, 'Folder', (folder) => applyPatch(folder, patch));
}

/** The sessions of a deleted folder keep their link to it; unbind them first. */
export function deleteFolder(root: string, id: string): void {
  deleteRecord(sessionFolders(root), id);
}

export function loadWorkspaceProjectFolderConfigs(root: string): LoadedProjectFolder[] {
  return readList(projectFolders(root));
}

export const loadWorkspaceProjectFolders: typeof loadWorkspaceProjectFolderConfigs = loadWorkspaceProjectFolderConfigs;

export function saveWorkspaceProjectFolderConfigs(root: string, folders: readonly LoadedProjectFolder[]): void {
  writeList(projectFolders(root), folders);
}

export function createProjectFolder(
  root: string,
  input: Pick<CreateFolderInput, 'name' | 'color'>,
): LoadedProjectFolder {
  const folder = createRecord('pfold', input);
  writeList(projectFolders(root), [...readListForChange(projectFolders(root)), folder]);
  return folder;
}

export function updateProjectFolder(root: string, id: string, patch: FolderPatch): LoadedProjectFolder {
  const change = (folder: LoadedProjectFolder) => applyPatch(folder, patch);
  return updateRecord(projectFolders(root), id, 'Project folder', change);
}

export function deleteProjectFolder(root: string, id: string): void {
  deleteRecord(projectFolders(root), id);
}

/**
 * A stored folder without a list of members gets an empty one, so callers can use memberIds
 * unchecked.
 */
export function loadEntityFolderConfigs(root: string, kind: EntityFolderKind): LoadedEntityFolder[] {
  return readList<LoadedEntityFolder>(entityFolders(root, kind)).map(withMembers);
}

export const loadEntityFolders: typeof loadEntityFolderConfigs = loadEntityFolderConfigs;

export function saveEntityFolderConfigs(
  root: string,
  kind: EntityFolderKind,
  folders: readonly LoadedEntityFolder[],
): void {
  writeList(entityFolders(root, kind), folders);
}

export function createEntityFolder(
  root: string,
  kind: EntityFolderKind,
  input: Pick<CreateFolderInput, 'name' | 'color'>,
): LoadedEntityFolder {
  const folder = { ...createRecord('efold', input), memberIds: [] };
  writeList(entityFolders(root, kind), [...readListForChange(entityFolders(root, kind)), folder]);
  return folder;
}

export function updateEntityFolder(
  root: string,
  kind: EntityFolderKind,
  id: string,
  patch: FolderPatch,
): LoadedEntityFolder {
  // Takes name and color alone from the patch, unlike `applyPatch`. A memberIds in the patch could
  // put an entity into two folders; membership changes through `setEntityFolder`.
  return updateRecord<LoadedEntityFolder>(entityFolders(root, kind), id, 'Entity folder', (folder) => ({
    ...withMembers(folder),
    name: patch.name ?? folder.name,
    ...('color' in patch && { color: patch.color }),
    updatedAt: Date.now(),
  }));
}

export function deleteEntityFolder(root: string, kind: EntityFolderKind, id: string): void {
  deleteRecord(entityFolders(root, kind), id);
}

/** Files the entity in that folder alone; null, or a folder that does not exist, takes it out of all. */
export function setEntityFolder(root: string, kind: EntityFolderKind, entityId: string, folderId: string | null): void {
  const file = entityFolders(root, kind);
  const before = readListForChange<LoadedEntityFolder>(file).map(withMembers);
  const after = before.map((folder) => {
    // With a folderId of null, or one that no folder has, this is false throughout, so the entity
    // is removed wherever it is.
    const isTarget = folder.id === folderId;
    // Membership is already as wanted, so the same object is returned, which the comparison below
    // relies on. Moving s1 from A to B: A has it and is not the target, so it is filtered out; B
    // lacks it and is the target, so it is appended.
    if (folder.memberIds.includes(entityId) === isTarget) return folder;
    const others = folder.memberIds.filter((id) => id !== entityId);
    return { ...folder, memberIds: isTarget ? [...others, entityId] : others, updatedAt: Date.now() };
  });
  // Compares by identity, not content: an unchanged folder is the very object from `before`.
  // Without a change the file and its timestamps stay untouched.
  if (after.some((folder, index) => folder !== before[index])) writeList(file, after);
}

/**
 * Every entity function gets its file here, so an unknown kind throws before any file is read or
 * written.
 */
function entityFolders(root: string, kind: EntityFolderKind): FolderFile {
  // The kind comes from a client and becomes part of a path.
  if (!isEntityFolderKind(kind)) throw new Error(`Invalid entity folder kind: ${String(kind)}`);
  return { root, name: `${kind}-folders.json`, reader: 'loadEntityFolderConfigs' };
}

/**
 * `setEntityFolder` applies this before it compares, so filling in a missing list does not by
 * itself cause a write.
 */
function withMembers(folder: LoadedEntityFolder): LoadedEntityFolder {
  return Array.isArray(folder.memberIds) ? folder : { ...folder, memberIds: [] };
}

/**
 * The order of the spread matters: id, createdAt, name and updatedAt come after the patch and win
 * over it. Other fields of the patch, unknown ones too, are stored as given.
 */
function applyPatch<T extends LoadedProjectFolder>(folder: T, patch: FolderPatch): T {
  const { id, createdAt } = folder;
  return { ...folder, ...patch, id, createdAt, name: patch.name ?? folder.name, updatedAt: Date.now() };
}
