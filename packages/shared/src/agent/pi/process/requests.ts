/*
 * Pairs each request with its result by id. `open` registers a waiter, sends, and then waits until
 * `settle`, `fail` or its own timer ends the wait. Its cleanup removes the timer and the entry
 * however that happens.
 */
import type { HostRequest, RequestResult, RequestResults } from '../protocol.ts';

type Kind = HostRequest['type'];

/**
 * `failure` is the text for a refusal that brings none of its own; `name` replaces the type in the
 * timeout text, as in "queryLlm timed out after 120s".
 */
const KINDS: Readonly<Record<Kind, { prefix: string; seconds: number; failure: string; name?: string }>> = {
  ensure_session_ready: { prefix: 'ensure-ready-', seconds: 15, failure: 'ensure_session_ready failed' },
  compact: { prefix: 'compact-', seconds: 300, failure: 'Compaction failed' },
  set_auto_compaction: { prefix: 'set-auto-compaction-', seconds: 15, failure: 'Failed to set auto-compaction' },
  update_runtime_config: { prefix: 'runtime-config-', seconds: 15, failure: 'Runtime config update failed' },
  mini_completion: { prefix: 'mini-', seconds: 120, failure: 'mini_completion failed' },
  llm_query: { prefix: 'llm-', seconds: 120, failure: 'llm_query failed', name: 'queryLlm' },
};

export class RequestTimeoutError extends Error {}

interface Waiting extends Omit<PromiseWithResolvers<RequestResult>, 'promise'> {
  kind: Kind;
}

/** The host's requests that wait for their results. */
export class PendingRequests {
  readonly #waiting = new Map<string, Waiting>();
  #counter = 0;

  get isEmpty(): boolean {
    return this.#waiting.size === 0;
  }

  async open<Type extends Kind>(kind: Type, send: (id: string) => void): Promise<RequestResults[Type]> {
    const { prefix, seconds, failure, name = kind } = KINDS[kind];
    // One counter serves all kinds: compact-1 may be followed by mini-2.
    const id = `${prefix}${++this.#counter}`;
    const { promise, resolve, reject } = Promise.withResolvers<RequestResult>();
    const timeOut = () => reject(new RequestTimeoutError(`${name} timed out after ${seconds}s`));
    const timer = setTimeout(timeOut, seconds * 1000);
    // Registered before sending, so an immediate answer finds its waiter.
    this.#waiting.set(id, { kind, resolve, reject });
    try {
      send(id);
      const result = await promise;
      // A missing `success` is no failure, but an error message is one even without it.
      if (result.success === false || result.errorMessage) throw new Error(result.errorMessage || failure);
      return result as RequestResults[Type];
    } finally {
      clearTimeout(timer);
      this.#waiting.delete(id);
    }
  }

  settle(result: RequestResult): void {
    // A result that comes after the timeout finds no entry and is dropped.
    this.#waiting.get(result.id)?.resolve(result);
  }

  fail(cause: Error, { onlyOneShots = false } = {}): void {
    // Entries leave the map only when each `open` resumes, so isEmpty can still be false right
    // after this.
    for (const { kind, reject } of this.#waiting.values()) {
      if (!onlyOneShots || kind === 'mini_completion' || kind === 'llm_query') reject(cause);
    }
  }
}
