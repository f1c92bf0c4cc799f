/*
 * Checks Slack's pair of tokens, both when they are read from storage and when a user tries them
 * out. Both paths test the same prefixes, but the first throws and the second returns a failed
 * result. Only the bot token is then tried against the Web API.
 */
import type { MessagingTestResult, SlackCredentials } from '@velto/shared/protocol/messaging';
import { say, tellFailure } from '@velto/shared/i18n/say';
import type { MessagingEndpoints } from '../../endpoints.ts';
import { askPlatform, fitsHeader, parseCredentialObject } from '../socket/credential-checks.ts';

const BOT_PREFIX = 'xoxb-';
const APP_PREFIX = 'xapp-';

/**
 * A type guard: after it passes, an unknown value from the stored object counts as a string
 * without a cast.
 */
const startsWith = (token: unknown, prefix: string): token is string =>
  typeof token === 'string' && token.startsWith(prefix);

/**
 * Ends in a slash, so method names such as `auth.test` are appended directly.
 */
export const slackApiUrl = (endpoints?: MessagingEndpoints): string =>
  `${endpoints?.slack ?? 'https://slack.com'}/api/`;

export function parseSlackCredentials(stored: string | undefined): SlackCredentials {
  const { botToken, appToken } = parseCredentialObject('Slack', stored);
  if (!startsWith(botToken, BOT_PREFIX))
    throw new Error(`Slack credentials \`botToken\` must start with "${BOT_PREFIX}"`);
  if (!startsWith(appToken, APP_PREFIX))
    throw new Error(`Slack credentials \`appToken\` must start with "${APP_PREFIX}"`);
  return { botToken, appToken };
}

/** The app-level token is proven only when the socket opens. */
export async function testCredentials(
  { botToken, appToken }: SlackCredentials,
  endpoints?: MessagingEndpoints,
): Promise<MessagingTestResult> {
  if (!startsWith(botToken, BOT_PREFIX))
    return tellFailure(say('engine.messaging.botTokenForm', { prefix: BOT_PREFIX }));
  if (!startsWith(appToken, APP_PREFIX))
    return tellFailure(say('engine.messaging.appTokenForm', { prefix: APP_PREFIX }));
  // Has to come before the token is put into the Authorization header below.
  if (!fitsHeader(botToken)) return tellFailure(say('engine.messaging.invalidToken'));

  const request = { method: 'POST', headers: { Authorization: `Bearer ${botToken}` } };
  return askPlatform(`${slackApiUrl(endpoints)}auth.test`, request, async (response) => {
    // The verdict is the body's `ok` field. On refusal Slack's own error code is passed on, with
    // the translated text as a fallback.
    const { ok, user, error } = (await response.json()) as { ok?: boolean; user?: string; error?: string };
    return ok
      ? { success: true, botName: user }
      : { success: false, error: error ?? say('engine.messaging.invalidToken').words };
  });
}
