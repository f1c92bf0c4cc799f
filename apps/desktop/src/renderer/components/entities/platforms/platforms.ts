import type { PlatformId } from '@velto/shared/protocol/messaging';

/** Brand names, the same in every language. `via` is the interface through which the gateway talks to it. */
export const PLATFORMS: Readonly<Record<PlatformId, { name: string; via: string }>> = {
  telegram: { name: 'Telegram', via: 'Bot API' },
  whatsapp: { name: 'WhatsApp', via: 'WhatsApp Web' },
  lark: { name: 'Lark', via: 'Open Platform' },
  discord: { name: 'Discord', via: 'Bot API' },
  slack: { name: 'Slack', via: 'Socket Mode' },
};
