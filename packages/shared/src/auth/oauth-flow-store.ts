import type { LoadedSource } from '../sources/types.ts';
import type { OAuthClient, OAuthProvider } from './oauth-flow.ts';

export const FLOW_TTL_MS = 5 * 60_000;
export const CLEANUP_INTERVAL_MS = 60_000;

/** A sign-in that a client has started and not yet finished. The store reads only `state` and `expiresAt`. */
export interface PendingOAuthFlow extends OAuthClient {
  flowId: string;
  /** Comes back with the authorization code and finds the flow again. */
  state: string;
  codeVerifier: string;
  redirectUri: string;
  source: LoadedSource;
  tokenEndpoint: string;
  resource?: string;
  provider: OAuthProvider;
  /** The RPC client that started it. */
  ownerClientId: string;
  workspaceId: string;
  sourceSlug: string;
  sessionId?: string;
  authRequestId?: string;
  createdAt: number;
  expiresAt: number;
}

export function createPendingFlow<T extends object>(params: T): T & { createdAt: number; expiresAt: number } {
  const createdAt = Date.now();
  return { ...params, createdAt, expiresAt: createdAt + FLOW_TTL_MS };
}

/** In memory only: a restart forgets every pending sign-in. */
export class OAuthFlowStore<Flow extends Pick<PendingOAuthFlow, 'state' | 'expiresAt'> = PendingOAuthFlow> {
  readonly #flows = new Map<string, Flow>();
  // Not kept alive for its own sake, or a program that forgot `dispose` would never end.
  readonly #sweep = setInterval(() => this.cleanup(), CLEANUP_INTERVAL_MS).unref();

  /** Expired flows that nobody looked up or swept yet count too. */
  get size(): number {
    return this.#flows.size;
  }

  store(flow: Flow): void {
    this.#flows.set(flow.state, flow);
  }

  getByState(state: string): Flow | null {
    const flow = this.#flows.get(state);
    if (!flow) return null;
    if (!hasExpired(flow)) return flow;
    this.#flows.delete(state);
    return null;
  }

  remove(state: string): void {
    this.#flows.delete(state);
  }

  removeWhere(matches: (flow: Flow) => boolean): void {
    for (const [state, flow] of this.#flows) if (matches(flow)) this.#flows.delete(state);
  }

  cleanup(): void {
    this.removeWhere(hasExpired);
  }

  dispose(): void {
    clearInterval(this.#sweep);
    this.#flows.clear();
  }
}

const hasExpired = (flow: { expiresAt: number }): boolean => Date.now() > flow.expiresAt;
