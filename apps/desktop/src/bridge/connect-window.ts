import {
  CLIENT_BROWSER_INVOKE,
  CLIENT_OPEN_EXTERNAL,
  CLIENT_OPEN_PATH,
  CLIENT_SHOW_IN_FOLDER,
  LOCAL_CLIENT_CAPABILITIES,
} from '@velto/server-core/transport/capabilities';
import { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import type { RemoteServerConfig, WorkspaceSwitchResult } from '@velto/shared/protocol/connection';
import { CLEAR_TEXT_REFUSAL, isClearOverNetwork, isOnThisMachine, toPageAddress } from '../shared/server-url.ts';
import { RoutedClient, type TransportClient } from '../transport/routed-client.ts';
import type { BridgeBoot } from './contract.ts';
import { webAddress } from './web-address.ts';

export interface WindowConnection {
  client: TransportClient;
  isThinClient: boolean;
  /** The ids of the window's workspace, its own first, then the remote server's for it. */
  workspaceIds(): readonly string[];
  followSwitch(result: WorkspaceSwitchResult | null): void;
}

/** A path of another machine means nothing here, and opening one of this machine can start any program on it. */
const REMOTE_CAPABILITIES = LOCAL_CLIENT_CAPABILITIES.filter(
  (capability) => capability !== CLIENT_OPEN_PATH && capability !== CLIENT_SHOW_IN_FOLDER,
);

/** Beside a host of its own, which shows the dialogs: words of another server would look like the application's. */
const WORKSPACE_CAPABILITIES = [CLIENT_OPEN_EXTERNAL, CLIENT_BROWSER_INVOKE];

/** A click on a link goes to the host's own server. What the workspace's server opens are the pages of its sign-ins. */
class RemoteClient extends WsRpcClient {
  override handleCapability(channel: string, handler: (...args: unknown[]) => unknown): void {
    const isLink = channel === CLIENT_OPEN_EXTERNAL;
    // No click of the user led here, of which the host is told.
    super.handleCapability(channel, isLink ? (url) => handler(webAddress(url), true) : handler);
  }
}

/** Connects to the host's own server and the one of the workspace, or to the single server that the user named. */
export function connectWindow(boot: BridgeBoot): WindowConnection {
  const isThinClient = Boolean(boot.environment.VELTO_SERVER_URL);
  const workspaceId = (isThinClient && boot.environment.VELTO_WORKSPACE_ID) || boot.workspaceId;
  let ids = idsOf(workspaceId, isThinClient ? null : boot.remoteServer);
  return {
    isThinClient,
    client: isThinClient ? connectToNamedServer(boot, workspaceId) : connectToHost(boot),
    workspaceIds: () => ids,
    followSwitch: (result) => {
      if (result) ids = idsOf(result.workspaceId, result.remoteServer);
    },
  };
}

/** Refuses to send a token in clear over a network. */
export function checkServerUrl(url: string): void {
  if (isClearOverNetwork(new URL(url).href)) throw new Error(CLEAR_TEXT_REFUSAL);
}

function connectToNamedServer({ environment, webContentsId }: BridgeBoot, workspaceId: string | null): WsRpcClient {
  const url = environment.VELTO_SERVER_URL!;
  checkServerUrl(url);
  const client = new WsRpcClient(url, {
    token: environment.VELTO_SERVER_TOKEN ?? '',
    workspaceId: workspaceId ?? undefined,
    webContentsId,
    clientCapabilities: isOnThisMachine(url) ? LOCAL_CLIENT_CAPABILITIES : REMOTE_CAPABILITIES,
    openSocket: (address) => new WebSocket(toPageAddress(address)),
    mode: 'remote',
  });
  client.connect();
  return client;
}

function connectToHost({ port, token, relayUrl, workspaceId, webContentsId, remoteServer }: BridgeBoot): RoutedClient {
  const openSocket = (url: string) =>
    new WebSocket(relayUrl && /^wss:/i.test(url) ? `${relayUrl}?to=${encodeURIComponent(url)}` : toPageAddress(url));
  const remoteClient = (server: RemoteServerConfig) =>
    new RemoteClient(server.url, {
      webContentsId,
      clientCapabilities: WORKSPACE_CAPABILITIES,
      openSocket,
      token: server.token,
      workspaceId: server.remoteWorkspaceId,
      mode: 'remote',
    });
  const local = new WsRpcClient(`ws://127.0.0.1:${port}`, {
    webContentsId,
    clientCapabilities: LOCAL_CLIENT_CAPABILITIES,
    token,
    workspaceId: workspaceId ?? undefined,
    mode: 'local',
  });
  const remote = remoteServer?.url ? remoteClient(remoteServer) : undefined;
  remote?.connect();
  const routed = new RoutedClient(local, remote ?? local);
  if (remoteServer && workspaceId) routed.setWorkspaceMapping(workspaceId, remoteServer.remoteWorkspaceId);
  routed.setClientFactory(remoteClient);
  local.connect();
  return routed;
}

function idsOf(workspaceId: string | null, remoteServer: RemoteServerConfig | null | undefined): readonly string[] {
  return [workspaceId, remoteServer?.remoteWorkspaceId].filter((id) => typeof id === 'string');
}
