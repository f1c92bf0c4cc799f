import { rmSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { isValidWorkspace, loadWorkspaceConfig, saveWorkspaceConfig } from './config.ts';
import { DEFAULT_WORKSPACES_DIR } from './paths.ts';

/**
 * Gives the workspace another name; false when there is none at the path. The folder stays where it is: the list of
 * workspaces, sessions and the secrets of sources know it by its place.
 */
export function renameWorkspaceFolder(rootPath: string, name: string): boolean {
  const config = loadWorkspaceConfig(rootPath);
  if (!config || !name.trim()) return false;
  saveWorkspaceConfig(rootPath, { ...config, name: name.trim() });
  return true;
}

/**
 * Deletes a workspace with everything in it. A folder elsewhere was chosen by the user and may hold other work, so only
 * one in the default place goes; false for any other.
 */
export function deleteWorkspaceFolder(rootPath: string): boolean {
  if (dirname(resolve(rootPath)) !== DEFAULT_WORKSPACES_DIR || !isValidWorkspace(rootPath)) return false;
  rmSync(rootPath, { recursive: true });
  return true;
}
