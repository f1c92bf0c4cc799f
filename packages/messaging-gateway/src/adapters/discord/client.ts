import {
  Client,
  GatewayCloseCodes,
  GatewayIntentBits,
  Options,
  Partials,
  SimpleShardingStrategy,
  type ClientOptions,
  type RESTOptions,
} from 'discord.js';
import { type EngineText, say } from '@velto/shared/i18n/say';
import type { MessagingEndpoints } from '../../endpoints.ts';
import { discordApiUrl, INVALID_TOKEN } from './credentials.ts';
import { startProxyRelay, type Route } from './proxy-relay.ts';

const LONGEST_EDIT_WAIT_MS = 10_000;

const CLOSE_REASONS: Record<number, EngineText> = {
  [GatewayCloseCodes.AuthenticationFailed]: INVALID_TOKEN,
  [GatewayCloseCodes.DisallowedIntents]: say('engine.messaging.discordIntent'),
};

export const describeClose = (code: number): EngineText =>
  CLOSE_REASONS[code] ?? say('engine.messaging.discordClosed', { code });

type BuildStrategy = NonNullable<NonNullable<ClientOptions['ws']>['buildStrategy']>;

interface ShardInternals {
  connection: { readyState: number; on(event: 'error', listener: () => void): void; terminate(): void } | null;
}

/**
 * The library's `destroy` misses a connection that is just being made or made again: the bot would come back online
 * and stay, or try for ever. With this strategy nothing connects once `closed` is aborted.
 */
function closingStrategy(closed: AbortSignal): BuildStrategy {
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

/** The library connects to two addresses: the one that the platform names, and the one for resuming a session. */
function routed(build: BuildStrategy, route: Route): BuildStrategy {
  return (manager) => {
    const fetchGateway = manager.fetchGatewayInformation.bind(manager);
    manager.fetchGatewayInformation = async (force) => {
      const gateway = await fetchGateway(force);
      return { ...gateway, url: await route(gateway.url) };
    };
    const { retrieveSessionInfo } = manager.options;
    manager.options.retrieveSessionInfo = async (id) => {
      const session = await retrieveSessionInfo(id);
      return session && { ...session, resumeURL: await route(session.resumeURL) };
    };
    return build(manager);
  };
}

export function createClient(closed: AbortSignal, endpoints?: MessagingEndpoints, proxy?: string): Client {
  const strategy = closingStrategy(closed);
  const { Guilds, GuildMessages, MessageContent, DirectMessages } = GatewayIntentBits;
  return new Client({
    intents: [Guilds, GuildMessages, MessageContent, DirectMessages],
    // Without these, a direct message from a chat that is not cached yet is dropped.
    partials: [Partials.Channel, Partials.Message],
    // An agent that quotes "@everyone" must not ring a whole server.
    allowedMentions: { parse: [] },
    // The library repeats a request whose answer was lost; with a nonce Discord posts it once.
    enforceNonce: true,
    makeCache: Options.cacheWithLimits({ ...Options.DefaultMakeCacheSettings, MessageManager: 0 }),
    ws: { buildStrategy: proxy ? routed(strategy, startProxyRelay(proxy, closed)) : strategy },
    rest: {
      api: discordApiUrl(endpoints),
      // Node's own fetch follows the application's proxy settings.
      makeRequest: fetch as unknown as RESTOptions['makeRequest'],
      // Messages over an hour old take few edits. The library would wait, and the answer behind it, for many minutes.
      rejectOnRateLimit: ({ method, retryAfter }) => method === 'PATCH' && retryAfter > LONGEST_EDIT_WAIT_MS,
    },
  });
}
