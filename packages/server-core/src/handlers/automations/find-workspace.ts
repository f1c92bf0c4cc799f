/*
 * Looks a workspace up by name or id and throws if none is found.
 */
import type { Workspace } from '@velto/shared/config/types';
import { getWorkspaceByNameOrId } from '@velto/shared/config/workspaces';

export function requireWorkspace(nameOrId: string): Workspace {
  const workspace = getWorkspaceByNameOrId(nameOrId);
  if (!workspace) throw new Error('Workspace not found');
  return workspace;
}
