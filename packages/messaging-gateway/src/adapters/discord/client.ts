import { Client, GatewayCloseCodes, GatewayIntentBits, Options, Partials, type RESTOptions } from 'discord.js';
import type { MessagingEndpoints } from '../../endpoints.ts';
import { closingStrategy } from './closing-strategy.ts';
import { discordApiUrl, INVALID_TOKEN } from './credentials.ts';

const CLOSE_REASONS: Record<number, string> = {
  [GatewayCloseCodes.AuthenticationFailed]: INVALID_TOKEN,
  [GatewayCloseCodes.DisallowedIntents]:
    'Switch on "Message Content Intent" on the Bot page of the Discord Developer Portal, then connect again.',
};

export const describeClose = (code: number): string => CLOSE_REASONS[code] ?? `Discord closed the connection (${code})`;

export function createClient(closed: AbortSignal, endpoints?: MessagingEndpoints): Client {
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
    ws: { buildStrategy: closingStrategy(closed) },
    // Node's own fetch follows the application's proxy settings.
    rest: { api: discordApiUrl(endpoints), makeRequest: fetch as unknown as RESTOptions['makeRequest'] },
  });
}
