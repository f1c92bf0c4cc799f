import type { ConnectedClientInfo } from '@velto/server-core/transport/server/client-connection';

/** Which RPC client each window's page has now; a reloaded page connects as a new one. */
export class WindowClients {
  readonly #clients = new Map<number, string>();

  connected({ clientId, webContentsId }: Pick<ConnectedClientInfo, 'clientId' | 'webContentsId'>): void {
    if (webContentsId !== undefined) this.#clients.set(webContentsId, clientId);
  }

  /** The old client of a reloaded page may end after the new one has connected. */
  disconnected(clientId: string): void {
    for (const [pageId, id] of this.#clients) if (id === clientId) this.#clients.delete(pageId);
  }

  readonly all = (): string[] => [...this.#clients.values()];

  readonly resolve = (pageId: number): string | undefined => this.#clients.get(pageId);
}
