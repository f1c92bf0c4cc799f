import type { MessagingTestResult } from '@velto/shared/protocol/messaging';
import type { MessagingEndpoints } from '../../endpoints.ts';
import { askPlatform, fitsHeader } from '../socket/credential-checks.ts';

export const INVALID_TOKEN = 'Invalid bot token';

export const discordApiUrl = (endpoints?: MessagingEndpoints): string =>
  `${endpoints?.discord ?? 'https://discord.com'}/api`;

export async function testCredentials(given: string, endpoints?: MessagingEndpoints): Promise<MessagingTestResult> {
  const token = given.trim();
  if (!token) return { success: false, error: 'Bot token is empty' };
  if (!fitsHeader(token)) return { success: false, error: INVALID_TOKEN };

  const request = { headers: { Authorization: `Bot ${token}` } };
  return askPlatform(`${discordApiUrl(endpoints)}/v10/users/@me`, request, async (response) => {
    if (response.status === 401) return { success: false, error: INVALID_TOKEN };
    if (!response.ok) return { success: false, error: `Discord API error ${response.status}` };
    const user = (await response.json()) as { global_name?: string | null; username?: string };
    return { success: true, botName: user.global_name ?? user.username };
  });
}
