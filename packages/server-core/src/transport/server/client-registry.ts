import { DISCONNECTED_CLIENT_TTL_MS } from '@velto/shared/protocol/envelope';
import type { ClientConnection } from './client-connection.ts';

const MAX_RETAINED = 50;

/** Who is connected, and who left a moment ago and may come back for the events it misses. */
export class ClientRegistry {
  readonly #live = new Map<string, ClientConnection>();
  readonly #retained = new Map<string, { client: ClientConnection; expiry: NodeJS.Timeout }>();

  get liveCount(): number {
    return this.#live.size;
  }

  live(): IterableIterator<ClientConnection> {
    return this.#live.values();
  }

  *retained(): Generator<ClientConnection> {
    for (const { client } of this.#retained.values()) yield client;
  }

  findLive(id: string): ClientConnection | undefined {
    return this.#live.get(id);
  }

  findRetained(id: string): ClientConnection | undefined {
    return this.#retained.get(id)?.client;
  }

  /** Makes a new or a retained client live. */
  add(client: ClientConnection): void {
    this.#forget(client.id);
    this.#live.set(client.id, client);
  }

  remove(client: ClientConnection): void {
    this.#live.delete(client.id);
  }

  retain(client: ClientConnection): void {
    this.#live.delete(client.id);
    const expiry = setTimeout(() => this.#retained.delete(client.id), DISCONNECTED_CLIENT_TTL_MS);
    this.#retained.set(client.id, { client, expiry });
    if (this.#retained.size > MAX_RETAINED) this.#forget(this.#retained.keys().next().value!);
  }

  /** Forgets everybody; gives the clients that were live. */
  clear(): ClientConnection[] {
    const live = [...this.#live.values()];
    this.#live.clear();
    for (const id of this.#retained.keys()) this.#forget(id);
    return live;
  }

  #forget(id: string): void {
    clearTimeout(this.#retained.get(id)?.expiry);
    this.#retained.delete(id);
  }
}
