/** What every handler gets with a request. */
export interface RequestContext {
  clientId: string;
  /** The client's workspace now: from its handshake, or set since by a workspace switch. */
  workspaceId?: string;
  /** The calling window; absent for clients that are no windows. */
  webContentsId?: number;
}

/**
 * Answers a request. Arguments arrive as the client sent them, unchecked; an absent one in the middle of the list
 * arrives as null, so default parameters do not apply to it.
 */
// oxlint-disable-next-line typescript/no-explicit-any -- each group declares the arguments it expects
export type HandlerFn = (context: RequestContext, ...args: any[]) => unknown;

export type PushTarget =
  | { to: 'all'; exclude?: string }
  | { to: 'workspace'; workspaceId: string; exclude?: string }
  | { to: 'client'; clientId: string };

/** How engines push without knowing the server. Never throws. */
export type EventSink = (channel: string, target: PushTarget, ...args: unknown[]) => void;

/** The server as handler groups see it. */
export interface RpcServer {
  /** Registers the one handler of a channel; a second one for the same channel throws. */
  handle(channel: string, handler: HandlerFn): void;
  push(channel: string, target: PushTarget, ...args: unknown[]): void;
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
