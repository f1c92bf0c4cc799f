import type { BroadcastChannel, BroadcastEventMap } from '@velto/shared/protocol/broadcast';
import type { RequestArgs, RequestChannel, RequestResult } from '@velto/shared/protocol/contract/index';

/** What every handler gets with a request. */
export interface RequestContext {
  clientId: string;
  /** The client's workspace now: from its handshake, or set since by a workspace switch. */
  workspaceId?: string;
  /** The calling window of this machine; absent for every other client. */
  webContentsId?: number;
}

/** An argument that the caller left undefined arrives as null, so default parameters do not apply to it. */
type Arrived<Args extends unknown[]> = { [I in keyof Args]: undefined extends Args[I] ? Args[I] | null : Args[I] };

type HandlerArgs<K extends RequestChannel> = Arrived<RequestArgs<K>>;
type HandlerResult<K extends RequestChannel> = RequestResult<K> | Promise<RequestResult<K>>;

/**
 * Answers a channel's requests as the contract says. The arguments' types are what a client promises: they arrive
 * as it sent them, unchecked.
 */
export type Handler<K extends RequestChannel> = (context: RequestContext, ...args: HandlerArgs<K>) => HandlerResult<K>;

/** Any handler, as the transport keeps and calls it. */
// oxlint-disable-next-line typescript/no-explicit-any -- the transport carries every channel's arguments
export type HandlerFn = (context: RequestContext, ...args: any[]) => unknown;

export type PushTarget =
  | { to: 'all'; exclude?: string }
  | { to: 'workspace'; workspaceId: string; exclude?: string }
  | { to: 'client'; clientId: string };

/** How engines push without knowing the server. Never throws. */
export type EventSink = <K extends BroadcastChannel>(
  channel: K,
  target: PushTarget,
  ...args: BroadcastEventMap[K]
) => void;

/** The server as handler groups see it. */
export interface RpcServer {
  /** Registers the one handler of a channel; a second one for the same channel throws. */
  handle<K extends RequestChannel>(channel: K, handler: NoInfer<Handler<K>>): void;
  push: EventSink;
  /** Calls a capability that the client declared. */
  invokeClient(clientId: string, channel: string, ...args: unknown[]): Promise<unknown>;
  hasClientCapability(clientId: string, capability: string): boolean;
  findClientsWithCapability(capability: string, options?: { workspaceId?: string }): string[];
  /** Later pushes to a workspace, request contexts and resumptions of the client follow it. */
  updateClientWorkspace(clientId: string, workspaceId: string): void;
}

/** The client as its callers see it. */
export interface RpcClient {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  /** Returns the function that ends the subscription. */
  on(channel: string, callback: (...args: unknown[]) => void): () => void;
  handleCapability(channel: string, handler: (...args: unknown[]) => unknown): void;
}
