import { placeOf } from '../workspaces/places.ts';
import {
  createRecord,
  deleteRecord,
  readList,
  readListForChange,
  updateRecord,
  writeList,
  type FolderFile,
} from './list-file.ts';
import type { CreateFolderInput, FolderPatch, LoadedFolder, LoadedProjectFolder } from './types.ts';

export * from './entity-folders.ts';
export * from './types.ts';

const sessionFolders = (root: string): FolderFile => ({
  path: placeOf(root, 'folders.json'),
  reader: 'loadWorkspaceFolderConfigs',
  name: 'folders.json',
});

const projectFolders = (root: string): FolderFile => ({
  path: placeOf(root, 'project-folders.json'),
  reader: 'loadWorkspaceProjectFolderConfigs',
  name: 'project-folders.json',
});

export function loadWorkspaceFolderConfigs(root: string): LoadedFolder[] {
  return readList(sessionFolders(root));
}

export const loadWorkspaceFolders: typeof loadWorkspaceFolderConfigs = loadWorkspaceFolderConfigs;

export function saveWorkspaceFolderConfigs(root: string, folders: readonly LoadedFolder[]): void {
  writeList(sessionFolders(root), folders);
}

export function createFolder(root: string, input: CreateFolderInput): LoadedFolder {
  const folder = { ...createRecord('fold', input), projectId: input.projectId ?? null };
  writeList(sessionFolders(root), [...readListForChange(sessionFolders(root)), folder]);
  return folder;
}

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

function applyPatch<T extends LoadedProjectFolder>(folder: T, patch: FolderPatch): T {
  const { id, createdAt } = folder;
  return { ...folder, ...patch, id, createdAt, name: patch.name ?? folder.name, updatedAt: Date.now() };
}
