import { SimpleShardingStrategy, type ClientOptions } from 'discord.js';

export type BuildStrategy = NonNullable<NonNullable<ClientOptions['ws']>['buildStrategy']>;

interface ShardInternals {
  connection: { readyState: number; on(event: 'error', listener: () => void): void; terminate(): void } | null;
}

/**
 * The library's `destroy` misses a connection that is just being made or made again: the bot would come back online
 * and stay, or try for ever. With this strategy nothing connects once `closed` is aborted.
 */
export function closingStrategy(closed: AbortSignal): BuildStrategy {
  return (manager) => {
    // Every attempt asks for its session before it opens a socket, and an error here would reach nobody.
    const { retrieveSessionInfo } = manager.options;
    manager.options.retrieveSessionInfo = (id) => (closed.aborted ? new Promise(() => {}) : retrieveSessionInfo(id));

    const strategy = new SimpleShardingStrategy(manager);
    closed.addEventListener('abort', () => {
      const { shards } = strategy as unknown as { shards: Map<number, ShardInternals> };
      for (const { connection } of shards.values()) {
        connection?.on('error', () => {});
        if (connection?.readyState === WebSocket.CONNECTING) connection.terminate();
      }
    });
    return strategy;
  };
}
