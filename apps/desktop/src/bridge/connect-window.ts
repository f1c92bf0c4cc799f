import {
  CLIENT_BROWSER_INVOKE,
  CLIENT_OPEN_EXTERNAL,
  LOCAL_CLIENT_CAPABILITIES,
} from '@velto/server-core/transport/capabilities';
import { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';
import type { RemoteServerConfig, WorkspaceSwitchResult } from '@velto/shared/protocol/connection';
import { toPageAddress } from '../shared/server-url.ts';
import { besideHost } from '../transport/beside-host.ts';
import { RoutedClient, type TransportClient } from '../transport/routed-client.ts';
import type { BridgeBoot, NamedServer } from './contract.ts';
import { webAddress } from './web-address.ts';

export interface WindowConnection {
  client: TransportClient;
  isThinClient: boolean;
  /** The ids of the window's workspace, its own first, then the remote server's for it. */
  workspaceIds(): readonly string[];
  /** Where the workspace was when the window connected to it. */
  remoteServer(): RemoteServerConfig | null;
  followSwitch(result: WorkspaceSwitchResult | null): void;
}

/**
 * What a server elsewhere may ask of this machine. A path of another machine means nothing here, opening one of this
 * machine can start any program on it, and in a dialog the words of that server would look like the application's.
 */
const GUEST_CAPABILITIES = [CLIENT_OPEN_EXTERNAL, CLIENT_BROWSER_INVOKE];

/** A click on a link goes to the host's own server. What the workspace's server opens are the pages of its sign-ins. */
class RemoteClient extends WsRpcClient {
  override handleCapability(channel: string, handler: (...args: unknown[]) => unknown): void {
    const isLink = channel === CLIENT_OPEN_EXTERNAL;
    // No click of the user led here, of which the host is told.
    super.handleCapability(channel, isLink ? (url) => handler(webAddress(url), true) : handler);
  }
}

/** Connects to the host's own server, and to the one of the workspace or the one that the user named. */
export function connectWindow(boot: BridgeBoot): WindowConnection {
  const { namedServer } = boot;
  let { workspaceId, remoteServer } = boot;
  return {
    isThinClient: namedServer !== null,
    client: namedServer ? connectToNamedServer(boot, namedServer) : connectToWorkspace(boot),
    workspaceIds: () => [workspaceId, remoteServer?.remoteWorkspaceId].filter((id) => typeof id === 'string'),
    remoteServer: () => remoteServer,
    followSwitch: (result) => {
      if (result) ({ workspaceId, remoteServer = null } = result);
    },
  };
}

function connectToNamedServer(boot: BridgeBoot, { url, token, refusal }: NamedServer): TransportClient {
  const named = guestClient(boot, { url, token, remoteWorkspaceId: boot.workspaceId ?? '' });
  const host = hostClient(boot);
  if (refusal) named.invoke = () => Promise.reject(Object.assign(new Error(refusal.words), { said: refusal.said }));
  else named.connect();
  host.connect();
  return besideHost(host, named);
}

function connectToWorkspace(boot: BridgeBoot): RoutedClient {
  const { workspaceId, remoteServer } = boot;
  const local = hostClient(boot);
  const remote = remoteServer?.url ? guestClient(boot, remoteServer) : undefined;
  remote?.connect();
  const routed = new RoutedClient(local, remote ?? local);
  if (remoteServer && workspaceId) routed.setWorkspaceMapping(workspaceId, remoteServer.remoteWorkspaceId);
  routed.setClientFactory((server) => guestClient(boot, server));
  local.connect();
  return routed;
}

const hostClient = ({ port, token, workspaceId, webContentsId }: BridgeBoot): WsRpcClient =>
  new WsRpcClient(`ws://127.0.0.1:${port}`, {
    webContentsId,
    clientCapabilities: LOCAL_CLIENT_CAPABILITIES,
    token,
    workspaceId: workspaceId || undefined,
    mode: 'local',
  });

function guestClient({ relayUrl, webContentsId }: BridgeBoot, server: RemoteServerConfig): RemoteClient {
  const openSocket = (url: string) =>
    new WebSocket(relayUrl && /^wss:/i.test(url) ? `${relayUrl}?to=${encodeURIComponent(url)}` : toPageAddress(url));
  return new RemoteClient(server.url, {
    webContentsId,
    clientCapabilities: GUEST_CAPABILITIES,
    openSocket,
    token: server.token,
    workspaceId: server.remoteWorkspaceId || undefined,
    mode: 'remote',
  });
}
