import type { Workspace } from '@velto/shared/config/types';
import { desktopApi } from '../../lib/desktop-api.ts';

export interface WindowWorkspace {
  workspaces: Workspace[];
  workspaceId: string;
}

/** The page's address names the workspace; a window opened before there was one has to ask. */
export async function findWindowWorkspace(): Promise<WindowWorkspace> {
  const api = desktopApi();
  const workspaces = await api.getWorkspaces();
  const named = new URLSearchParams(location.search).get('workspaceId') || (await api.getWindowWorkspace());
  const workspaceId = workspaces.find(({ id }) => id === named)?.id ?? workspaces[0]?.id;
  if (!workspaceId) throw new Error('There is no workspace.');
  // The server sends a window the events of the workspace that it was told of, which another server may have named.
  if (workspaceId !== named) await api.switchWorkspace(workspaceId);
  return { workspaces, workspaceId };
}
