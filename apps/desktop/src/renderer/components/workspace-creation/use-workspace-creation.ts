import type { RemoteServerConfig, Workspace } from '@velto/shared/config/types';
import { i18n } from '@velto/shared/i18n/instance';
import { useAtom, useSetAtom } from 'jotai';
import { useEffect } from 'react';
import { flushSync } from 'react-dom';
import { fullscreenOverlayOpenAtom } from '../../atoms/overlays.ts';
import { workspaceCreationAtom } from '../../atoms/shell.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { waitForTransportConnected } from '../../lib/connection/index.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { showFailure } from '../ui/show-failure.ts';
import { withToastAfterReload } from '../ui/toast-after-reload.ts';
import { toast } from '../ui/toaster.tsx';

/** The old address is replaced only by one that answers and has this very workspace. */
export async function replaceRemoteServer(workspaceId: string, server: RemoteServerConfig): Promise<void> {
  const { ok, error, remoteWorkspaces = [] } = await desktopApi().testRemoteConnection(server.url, server.token);
  if (!ok) throw new Error(error ?? i18n.t('toast.serverUnreachable'));
  if (!remoteWorkspaces.some(({ id }) => id === server.remoteWorkspaceId))
    throw new Error(i18n.t('workspace.notOnServer'));
  const { success } = await desktopApi().updateWorkspaceRemoteServer(workspaceId, server);
  if (!success) throw new Error(i18n.t('toast.reconnectFailed'));
}

/** The properties of the screen that adds or reconnects a workspace, for the dialog of `workspaceCreationAtom`. */
export function useWorkspaceCreation() {
  const { activeWorkspaceId, onSelectWorkspace, onRefreshWorkspaces } = useAppShellContext();
  const [request, setRequest] = useAtom(workspaceCreationAtom);
  const setFullscreen = useSetAtom(fullscreenOverlayOpenAtom);
  useEffect(() => {
    setFullscreen(true);
    return () => setFullscreen(false);
  }, [setFullscreen]);
  const onClose = () => setRequest(null);
  /** At once, or the form would count as one that is still being written. */
  const leaveFor = (workspaceId: string, message: string) => {
    flushSync(onClose);
    return withToastAfterReload(message, () => onSelectWorkspace(workspaceId));
  };

  const stay = async (message: string) => {
    await onRefreshWorkspaces();
    toast.success(message);
    onClose();
  };

  /** The workspace is the window's own when its folder was moved, and opened at its new place. */
  const welcome = async ({ id, name }: Workspace) => {
    // A folder that was a workspace before keeps its name, whatever was given here.
    const listed = (await desktopApi().getWorkspaces()).find((workspace) => workspace.id === id);
    const done = i18n.t('toast.createdWorkspace', { name: listed?.name ?? name });
    await (id === activeWorkspaceId ? stay(done) : leaveFor(id, done));
  };
  const onWorkspaceCreated = (workspace: Workspace) => void welcome(workspace).catch(showFailure);
  /** Rejects with what the screen should show. */
  const onReconnectWorkspace = async (workspaceId: string, server: RemoteServerConfig): Promise<void> => {
    const done = i18n.t('toast.workspaceReconnected');
    await replaceRemoteServer(workspaceId, server);
    if (workspaceId !== activeWorkspaceId) return leaveFor(workspaceId, done);
    // Storing the address has begun a new connection already.
    await waitForTransportConnected(desktopApi());
    return stay(done);
  };
  return { reconnectWorkspace: request?.reconnectWorkspace, onClose, onWorkspaceCreated, onReconnectWorkspace };
}
