import type { CredentialId } from '@velto/shared/credentials/types';
import type { LarkCredentials, SlackCredentials } from '@velto/shared/protocol/messaging';
import { parseJsonLine } from '@velto/shared/utils/disk/json-lines';
import { EngineText, say } from '@velto/shared/i18n/say';

export interface BotCredentials {
  telegram: string;
  lark: LarkCredentials;
  discord: string;
  slack: SlackCredentials;
}

export type BotPlatform = keyof BotCredentials;

export const BOT_PLATFORMS = ['telegram', 'lark', 'discord', 'slack'] as const satisfies BotPlatform[];

export const MISSING_CREDENTIALS: Record<BotPlatform, EngineText> = {
  telegram: say('engine.messaging.tokenMissing'),
  lark: say('engine.messaging.credentialsMissing', { platform: 'Lark' }),
  discord: say('engine.messaging.botTokenMissing'),
  slack: say('engine.messaging.credentialsMissing', { platform: 'Slack' }),
};

export const credentialId = (workspaceId: string, platform: BotPlatform): CredentialId => ({
  type: 'messaging_bearer',
  workspaceId,
  name: platform,
});

/** What of a stored credential names its bot, so that a renewed token is still known as the same one. */
export function botKey(platform: BotPlatform, stored: string): unknown {
  if (platform === 'telegram') return stored.split(':')[0];
  if (platform === 'discord') return stored.split('.')[0];
  const { appId, appToken } = parseJsonLine(stored) ?? {};
  return platform === 'lark' ? appId : (/^xapp-\d+-(\w+)-/.exec(String(appToken))?.[1] ?? appToken);
}

/** What is shorter is no secret, and stands in half the words of an error. */
const SHORTEST_SECRET = 6;

/** Libraries repeat addresses and headers in their errors. */
export function withoutSecrets(error: string | EngineText, stored: string): EngineText {
  const { words: text, said } = typeof error === 'string' ? new EngineText(error) : error;
  const { appSecret, botToken, appToken } = parseJsonLine(stored) ?? {};
  const hidden = [stored, appSecret, botToken, appToken].reduce<string>(
    (rest, secret) =>
      String(secret ?? '').length < SHORTEST_SECRET ? rest : rest.replaceAll(String(secret), '[secret]'),
    text,
  );
  return new EngineText(hidden, hidden === text ? said : undefined);
}
