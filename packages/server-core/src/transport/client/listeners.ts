type Callback = (...args: unknown[]) => void;

/** Callbacks by channel, called in order of registration. One that fails stops neither the others nor the caller. */
export class ChannelListeners {
  readonly #byChannel = new Map<string, Set<Callback>>();

  add(channel: string, callback: Callback): () => void {
    const callbacks = this.#byChannel.get(channel) ?? new Set();
    this.#byChannel.set(channel, callbacks.add(callback));
    return () => {
      callbacks.delete(callback);
      if (callbacks.size === 0 && this.#byChannel.get(channel) === callbacks) this.#byChannel.delete(channel);
    };
  }

  emit(channel: string, args: unknown[]): void {
    callEach(this.#byChannel.get(channel) ?? [], args);
  }
}

export function callEach<A extends unknown[]>(callbacks: Iterable<(...args: A) => void>, args: A): void {
  for (const callback of callbacks) {
    try {
      callback(...args);
    } catch (error) {
      console.error('[WsRpc] A listener failed', error);
    }
  }
}
