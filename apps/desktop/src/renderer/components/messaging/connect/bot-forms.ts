import type { LarkDomain, MessagingTestResult, PlatformId } from '@velto/shared/protocol/messaging';
import { desktopApi } from '../../../lib/desktop-api.ts';

/** WhatsApp has no credentials: it is linked by a QR code. */
export type BotPlatform = Exclude<PlatformId, 'whatsapp'>;

export const EMPTY_FORM = { botToken: '', appToken: '', appId: '', appSecret: '', domain: 'lark' as LarkDomain };
type FormValues = typeof EMPTY_FORM;

interface BotForm {
  fields: { name: Exclude<keyof FormValues, 'domain'>; labelKey: string; placeholder: string }[];
  test(values: FormValues): Promise<MessagingTestResult>;
  save(values: FormValues): Promise<unknown>;
}

const botTokenField = (placeholder: string) =>
  ({ name: 'botToken', labelKey: 'settings.messaging.botTokenLabel', placeholder }) as const;

export const BOT_FORMS: Readonly<Record<BotPlatform, BotForm>> = {
  telegram: {
    fields: [botTokenField('123456789:ABC…')],
    test: ({ botToken }) => desktopApi().testTelegramToken(botToken),
    save: ({ botToken }) => desktopApi().saveTelegramToken(botToken),
  },
  discord: {
    fields: [botTokenField('MTIz…')],
    test: ({ botToken }) => desktopApi().testDiscordToken(botToken),
    save: ({ botToken }) => desktopApi().saveDiscordToken(botToken),
  },
  slack: {
    fields: [
      botTokenField('xoxb-…'),
      { name: 'appToken', labelKey: 'settings.messaging.slack.appTokenLabel', placeholder: 'xapp-…' },
    ],
    test: ({ botToken, appToken }) => desktopApi().testSlackCredentials({ botToken, appToken }),
    save: ({ botToken, appToken }) => desktopApi().saveSlackCredentials({ botToken, appToken }),
  },
  lark: {
    fields: [
      { name: 'appId', labelKey: 'settings.messaging.lark.appIdLabel', placeholder: 'cli_…' },
      { name: 'appSecret', labelKey: 'settings.messaging.lark.appSecretLabel', placeholder: '' },
    ],
    test: ({ appId, appSecret, domain }) => desktopApi().testLarkCredentials({ appId, appSecret, domain }),
    save: ({ appId, appSecret, domain }) => desktopApi().saveLarkCredentials({ appId, appSecret, domain }),
  },
};
