import type { TransportConnectionState, TransportMode } from '@velto/shared/protocol/connection';
import { callEach } from './listeners.ts';

type StateListener = (state: TransportConnectionState) => void;

/** The connection state that a client publishes. Listeners get copies, so none can change the client's record. */
export class StatePublisher {
  #state: TransportConnectionState;
  readonly #listeners = new Set<StateListener>();

  constructor(url: string, mode: TransportMode) {
    this.#state = { mode, status: 'idle', url, attempt: 0, updatedAt: Date.now() };
  }

  get(): TransportConnectionState {
    return copyState(this.#state);
  }

  /** Fields given replace the current ones; one given as undefined removes it. */
  publish(change: Partial<Omit<TransportConnectionState, 'mode' | 'url' | 'updatedAt'>>): void {
    const state = copyState({ ...this.#state, ...change, updatedAt: Date.now() });
    this.#state = state;
    for (const listener of this.#listeners) {
      // A listener changed the state itself; everybody has heard of the newer one already.
      if (this.#state !== state) return;
      callEach([listener], [this.get()]);
    }
  }

  /** Calls back at once with the current state, then on every change. */
  subscribe(listener: StateListener): () => void {
    this.#listeners.add(listener);
    callEach([listener], [this.get()]);
    return () => this.#listeners.delete(listener);
  }
}

export function copyState(state: TransportConnectionState): TransportConnectionState {
  const { nextRetryInMs, lastError, lastClose, ...rest } = state;
  return {
    ...rest,
    ...(nextRetryInMs === undefined ? {} : { nextRetryInMs }),
    ...(lastError && { lastError: { ...lastError } }),
    ...(lastClose && { lastClose: { ...lastClose } }),
  };
}
