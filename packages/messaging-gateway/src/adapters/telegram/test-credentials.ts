import type { MessagingTestResult } from '@velto/shared/protocol/messaging';
import { GrammyError } from 'grammy/web';
import { messageOf } from '@velto/shared/utils/message-of';
import { say } from '@velto/shared/i18n/say';
import type { MessagingEndpoints } from '../../endpoints.ts';
import { createClient, inTime } from './client.ts';

export async function testCredentials(token: string, endpoints?: MessagingEndpoints): Promise<MessagingTestResult> {
  if (!token.trim()) return { success: false, error: say('engine.messaging.emptyToken').words };
  const { api } = createClient(token.trim(), endpoints);
  try {
    const { first_name, username } = await inTime('getMe', (signal) => api.getMe(signal));
    return { success: true, botName: first_name || username || 'bot', botUsername: username };
  } catch (error) {
    const reason =
      error instanceof GrammyError ? error.description || say('engine.messaging.invalidToken').words : messageOf(error);
    return { success: false, error: reason };
  }
}
