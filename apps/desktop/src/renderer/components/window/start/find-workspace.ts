import type { Workspace } from '@velto/shared/config/types';
import { engineError } from '@velto/shared/i18n/say';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { addressedWorkspaceId } from '../../../lib/navigation/window-address.ts';

export interface WindowWorkspace {
  workspaces: Workspace[];
  /** Null while the user of a thin client has not chosen one of the server's. */
  workspaceId: string | null;
}

/** The page's address names the workspace; a window opened before there was one has to ask. */
export async function findWindowWorkspace(): Promise<WindowWorkspace> {
  const api = desktopApi();
  const [workspaces, servedId] = await Promise.all([api.getWorkspaces(), api.getWindowWorkspace()]);
  const find = (wanted?: string | null) => workspaces.find(({ id }) => id === wanted);
  const workspace =
    find(addressedWorkspaceId(location.search)) ?? find(servedId) ?? (api.isThinClient() ? null : workspaces[0]);
  if (workspace === undefined) throw engineError('engine.server.noWorkspace');
  // Events come for the workspace that the server was last told of, which is another one after a step back.
  if (workspace && workspace.id !== servedId) await api.switchWorkspace(workspace.id);
  return { workspaces, workspaceId: workspace?.id ?? null };
}
