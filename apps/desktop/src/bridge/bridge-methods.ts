/*
 * Builds the part of the page's API that needs more than one call to a server: sign-ins, workspace
 * switches, updates of a remote server and requests to the main process. A switch goes through the
 * client first, and its answer then updates the window's workspace ids. When the workspace list
 * changes, a window with a remote workspace compares its connection details with the list and
 * switches to its own workspace anew if they differ.
 */
import type { Workspace } from '@velto/shared/config/types';
import { parseFlag } from '@velto/shared/feature-flags';
import type { WorkspaceSwitchResult } from '@velto/shared/protocol/connection';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { BridgeApi, ClientApi } from '../transport/client-api.ts';
import type { WindowConnection } from './connect-window.ts';
import type { BridgeBoot, BridgeNative } from './contract.ts';
import { signInMethods } from './sign-in.ts';

/** What the page may ask for that is no single call on a server. */
export function bridgeMethods(
  { environment, sharingProblem }: BridgeBoot,
  native: BridgeNative,
  { client, isThinClient, workspaceIds, remoteServer: connectedTo, followSwitch }: WindowConnection,
  getFilePath: (file: File) => string | null,
): BridgeApi & Pick<ClientApi, 'switchWorkspace' | 'updateWorkspaceRemoteServer'> {
  const switchWorkspace = async (workspaceId: string) => {
    const result = (await client.invoke(RPC_CHANNELS.window.SWITCH_WORKSPACE, workspaceId)) as WorkspaceSwitchResult;
    followSwitch(result);
    return result;
  };
  // Set while this window updates a remote server itself. A change of the list told meanwhile
  // would otherwise start a second switch beside its own.
  let isUpdating = false;
  /** Another window may have corrected the address or the token, and this one would try the old ones for ever. */
  const followServer = async () => {
    const known = connectedTo();
    // `known` is null for a workspace without a remote server, which has no address to follow.
    if (!known || isUpdating) return;
    const workspaces = (await client.invoke(RPC_CHANNELS.workspaces.GET)) as Workspace[];
    // The first id is the window's own. If the list lacks it, `id` stays undefined and no switch
    // follows, although `isMoved` is then true.
    const { id, remoteServer } = workspaces.find((workspace) => workspace.id === workspaceIds()[0]) ?? {};
    const isMoved = (['url', 'token', 'remoteWorkspaceId'] as const).some((key) => remoteServer?.[key] !== known[key]);
    // Asked again, as an update may have begun while the list was read.
    if (id && isMoved && !isUpdating) await switchWorkspace(id);
  };
  // A failure is dropped here, and the next change of the list tries again.
  if (!isThinClient) client.on(RPC_CHANNELS.workspaces.CHANGED, () => void followServer().catch(() => {}));
  return {
    ...signInMethods(client, native, workspaceIds),
    getRuntimeEnvironment: () => 'desktop',
    isEmbeddedServerEnabled: () => parseFlag(environment.VELTO_FEATURE_EMBEDDED_SERVER, false),
    isClassicModeDefault: () => parseFlag(environment.VELTO_CLASSIC_MODE, false),
    isThinClient: () => isThinClient,
    getTransportConnectionState: async () => client.getConnectionState(),
    onTransportConnectionStateChanged: (callback) => client.onConnectionStateChanged(callback),
    reconnectTransport: async () => client.reconnectNow(),
    getWindowWorkspaceIds: workspaceIds,
    switchWorkspace,
    async updateWorkspaceRemoteServer(workspaceId, remoteServer) {
      isUpdating = true;
      try {
        const result = await client.invoke(RPC_CHANNELS.workspaces.UPDATE_REMOTE, workspaceId, remoteServer);
        if (workspaceId === workspaceIds()[0]) await switchWorkspace(workspaceId);
        return result as { success: boolean };
      } finally {
        // Runs after a failed call too, or the window would ignore later changes of the list.
        isUpdating = false;
      }
    },
    relaunchApp: (options) => native.invoke('app:relaunch', options),
    removeWorkspace: (workspaceId) => native.invoke('workspace:remove', workspaceId),
    invokeOnServer: (...args) => native.invoke('server:invokeOnServer', ...args),
    transferSessionToWorkspace: (...args) => native.invoke('session:transferToRemoteWorkspace', ...args),
    onTransferProgress: (callback) => native.on('transfer:progress', callback),
    getSystemWarnings: async () => ({
      vcredistMissing: environment.VELTO_VCREDIST_MISSING === '1',
      downloadUrl: environment.VELTO_VCREDIST_URL,
      setAsideFiles: await native.invoke('app:getSetAsideFiles'),
      passedOverFiles: await native.invoke('app:getPassedOverFiles'),
      fileSlips: await native.invoke('app:getFileSlips'),
      sharingProblem,
    }),
    changeLanguage: (code) => native.invoke('i18n:changeLanguage', code),
    getFilePath,
  };
}
