import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type {
  RemoteServerConfig,
  TransportConnectionState,
  WorkspaceSwitchResult,
} from '@velto/shared/protocol/connection';
import { isLocalOnly } from '@velto/shared/protocol/routing';
import type { RpcClient } from '@velto/server-core/transport/types';
import { callEach } from '@velto/server-core/transport/client/listeners';
import { copyState } from '@velto/server-core/transport/client/state-publisher';
import type { WsRpcClient } from '@velto/server-core/transport/ws-rpc-client';

/** What the bridge needs of its client, be it one connection or two. */
export interface TransportClient extends RpcClient {
  isChannelAvailable(channel: string): boolean;
  getConnectionState(): TransportConnectionState;
  onConnectionStateChanged(callback: (state: TransportConnectionState) => void): () => void;
  reconnectNow(): void;
}

/** What the router uses of each connection. */
type RoutableClient = TransportClient & Pick<WsRpcClient, 'connect' | 'destroy' | 'emitReconnected'>;

/** The first argument of these names a workspace, not always the window's own; this host knows them all. */
const ANY_WORKSPACE_CHANNELS: ReadonlySet<string> = new Set([
  RPC_CHANNELS.resources.IMPORT,
  RPC_CHANNELS.workspace.SETTINGS_GET,
  RPC_CHANNELS.workspace.SETTINGS_UPDATE,
  RPC_CHANNELS.workspace.READ_IMAGE,
]);

/** This machine's list shows a name and an icon of its own also for a workspace that another server keeps. */
const changesListEntry = (channel: string, args: unknown[]): boolean =>
  channel === RPC_CHANNELS.workspace.WRITE_IMAGE ||
  (channel === RPC_CHANNELS.workspace.SETTINGS_UPDATE && args[1] === 'name');

/** Makes a client, not connected yet, that declares the remote workspace as its own. */
export type WorkspaceClientFactory = (server: RemoteServerConfig) => RoutableClient;

type Callback = (...args: unknown[]) => void;
interface Subscription {
  callback: Callback;
  /** Ends the subscription on the client that has it now. */
  end: () => void;
}

/**
 * Sends what concerns this machine to its own host, and everything else to the server of the window's workspace. When
 * the window switches, the workspace client is replaced under the page, which keeps its listeners.
 */
export class RoutedClient implements TransportClient {
  readonly #local: RoutableClient;
  #workspace: RoutableClient;
  #createClient: WorkspaceClientFactory | undefined;
  #mapping: { localId: string; remoteId: string } | undefined;
  readonly #subscriptions = new Map<string, Set<Subscription>>();
  readonly #capabilities = new Map<string, (...args: unknown[]) => unknown>();
  readonly #stateListeners = new Set<(state: TransportConnectionState) => void>();
  #leaveState: () => void = () => {};

  constructor(local: RoutableClient, workspace: RoutableClient) {
    this.#local = local;
    this.#workspace = workspace;
    this.#followState();
    if (workspace !== local) announceFirstConnection(workspace, false);
  }

  setClientFactory(factory: WorkspaceClientFactory): void {
    this.#createClient = factory;
  }

  /** The page names its workspace by the local id; the remote server knows it by another. */
  setWorkspaceMapping(localId: string, remoteId: string): void {
    this.#mapping = { localId, remoteId };
  }

  clearWorkspaceMapping(): void {
    this.#mapping = undefined;
  }

  async invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    const target = this.#targetOf(channel, args[0]);
    const values = isLocalOnly(channel) ? args : args.map((value) => this.#toRemote(value));
    const result = await target.invoke(channel, ...values);
    if (target !== this.#local && changesListEntry(channel, args)) await this.#local.invoke(channel, ...args);
    if (channel === RPC_CHANNELS.window.SWITCH_WORKSPACE) this.#switch(result as WorkspaceSwitchResult | null);
    return result;
  }

  on(channel: string, callback: Callback): () => void {
    if (isLocalOnly(channel)) return this.#local.on(channel, callback);
    const subscriptions = this.#subscriptions.get(channel) ?? new Set();
    this.#subscriptions.set(channel, subscriptions);
    const subscription = { callback, end: this.#workspace.on(channel, callback) };
    subscriptions.add(subscription);
    return () => {
      subscription.end();
      subscriptions.delete(subscription);
    };
  }

  handleCapability(channel: string, handler: (...args: unknown[]) => unknown): void {
    this.#capabilities.set(channel, handler);
    this.#local.handleCapability(channel, handler);
    if (this.#workspace !== this.#local) this.#workspace.handleCapability(channel, handler);
  }

  isChannelAvailable(channel: string): boolean {
    return (isLocalOnly(channel) ? this.#local : this.#workspace).isChannelAvailable(channel);
  }

  getConnectionState(): TransportConnectionState {
    return this.#workspace.getConnectionState();
  }

  onConnectionStateChanged(callback: (state: TransportConnectionState) => void): () => void {
    this.#stateListeners.add(callback);
    callEach([callback], [this.getConnectionState()]);
    return () => this.#stateListeners.delete(callback);
  }

  reconnectNow(): void {
    this.#workspace.reconnectNow();
  }

  #targetOf(channel: string, workspaceId: unknown): RoutableClient {
    if (isLocalOnly(channel)) return this.#local;
    const isElsewhere =
      this.#mapping !== undefined &&
      ANY_WORKSPACE_CHANNELS.has(channel) &&
      workspaceId !== this.#mapping.localId &&
      workspaceId !== this.#mapping.remoteId;
    return isElsewhere ? this.#local : this.#workspace;
  }

  #toRemote(value: unknown): unknown {
    if (!this.#mapping) return value;
    const { localId, remoteId } = this.#mapping;
    if (value === localId) return remoteId;
    const isRecord = typeof value === 'object' && value !== null;
    if (isRecord && (value as { workspaceId?: unknown }).workspaceId === localId) {
      return { ...value, workspaceId: remoteId };
    }
    return value;
  }

  #switch(result: WorkspaceSwitchResult | null | undefined): void {
    if (!result) return;
    const { workspaceId, remoteServer } = result;
    if (remoteServer) {
      if (!this.#createClient) return;
      this.setWorkspaceMapping(workspaceId, remoteServer.remoteWorkspaceId);
      const client = this.#createClient(remoteServer);
      client.connect();
      this.#replaceWorkspaceClient(client);
    } else if (this.#workspace !== this.#local) {
      this.clearWorkspaceMapping();
      this.#replaceWorkspaceClient(this.#local);
    }
  }

  #replaceWorkspaceClient(next: RoutableClient): void {
    const previous = this.#workspace;
    this.#workspace = next;
    if (next !== this.#local) {
      for (const [channel, handler] of this.#capabilities) next.handleCapability(channel, handler);
    }
    for (const [channel, subscriptions] of this.#subscriptions) {
      for (const subscription of subscriptions) {
        const endPrevious = subscription.end;
        subscription.end = next.on(channel, subscription.callback);
        endPrevious();
      }
    }
    this.#followState();
    if (previous !== this.#local && previous !== next) previous.destroy();
    if (next !== this.#local) announceFirstConnection(next, true);
  }

  #followState(): void {
    this.#leaveState();
    this.#leaveState = this.#workspace.onConnectionStateChanged((state) => {
      for (const listener of this.#stateListeners) callEach([listener], [copyState(state)]);
    });
  }
}

/**
 * A first connection brings no notice of its own. Yet the page must load the state of a server that is new to it, and
 * whatever it asked in vain of one that could not be reached when the window opened.
 */
function announceFirstConnection(client: RoutableClient, isNew: boolean): void {
  let leave: (() => void) | undefined;
  let isDone = false;
  let isAwaited = isNew;
  leave = client.onConnectionStateChanged(({ status }) => {
    if (status === 'failed' || status === 'reconnecting') isAwaited = true;
    if (isDone || status !== 'connected') return;
    isDone = true;
    leave?.();
    if (isAwaited) client.emitReconnected(true);
  });
  if (isDone) leave();
}
