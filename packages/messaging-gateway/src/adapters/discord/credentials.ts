/*
 * Decides whether a pasted bot token works. The text is trimmed, turned down locally when it is
 * empty or does not fit a header, and only then tried against Discord's endpoint for the bot's own
 * user. An address given in the endpoints replaces discord.com here and in the client's REST
 * options alike, since both build on the same function.
 */
import type { MessagingTestResult } from '@velto/shared/protocol/messaging';
import { say, tellFailure } from '@velto/shared/i18n/say';
import type { MessagingEndpoints } from '../../endpoints.ts';
import { askPlatform, fitsHeader } from '../socket/credential-checks.ts';

export const INVALID_TOKEN = say('engine.messaging.invalidToken');

export const discordApiUrl = (endpoints?: MessagingEndpoints): string =>
  `${endpoints?.discord ?? 'https://discord.com'}/api`;

export async function testCredentials(given: string, endpoints?: MessagingEndpoints): Promise<MessagingTestResult> {
  const token = given.trim();
  if (!token) return tellFailure(say('engine.messaging.emptyBotToken'));
  if (!fitsHeader(token)) return tellFailure(INVALID_TOKEN);

  const request = { headers: { Authorization: `Bot ${token}` } };
  return askPlatform(`${discordApiUrl(endpoints)}/v10/users/@me`, request, async (response) => {
    // A 401 reads the same as a token that failed the header check; other failing statuses, such
    // as 503, are told with their number.
    if (response.status === 401) return tellFailure(INVALID_TOKEN);
    if (!response.ok) return tellFailure(say('engine.messaging.discordError', { status: response.status }));
    const user = (await response.json()) as { global_name?: string | null; username?: string };
    return { success: true, botName: user.global_name ?? user.username };
  });
}
