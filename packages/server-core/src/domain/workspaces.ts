import type { Workspace } from '@velto/shared/config/types';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';
import { loadWorkspaceConfig } from '@velto/shared/workspaces/config';

export function getWorkspaceOrThrow(workspaceId: string): Workspace {
  const workspace = getWorkspaceByNameOrId(workspaceId);
  if (!workspace) throw new Error(`Workspace not found: ${workspaceId}`);
  return workspace;
}

/** As `getWorkspaceOrThrow`, for the requests whose refusal doesn't name the workspace. */
export function requireWorkspace(nameOrId: string): Workspace {
  const workspace = getWorkspaceByNameOrId(nameOrId);
  if (!workspace) throw new Error('Workspace not found');
  return workspace;
}

/** Where the files of a workspace may lie besides the home folder: its own folder and its default working directory. */
export function getWorkspaceAllowedDirs(workspaceId: string | null | undefined): string[] {
  const workspace = workspaceId ? getWorkspaceByNameOrId(workspaceId) : null;
  if (!workspace) return [];
  const workingDirectory = loadWorkspaceConfig(workspace.rootPath)?.defaults?.workingDirectory;
  return workingDirectory ? [workspace.rootPath, workingDirectory] : [workspace.rootPath];
}

export const rootOf = (workspaceId: string): string => getWorkspaceOrThrow(workspaceId).rootPath;
