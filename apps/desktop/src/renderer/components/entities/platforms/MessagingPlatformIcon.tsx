import type { PlatformId } from '@velto/shared/protocol/messaging';
import discord from './logos/discord.svg?no-inline';
import slack from './logos/slack.svg?no-inline';
import telegram from './logos/telegram.svg?no-inline';
import whatsapp from './logos/whatsapp.svg?no-inline';

/** Brand names, the same in every language. `via` is the interface through which the gateway talks to it. */
export const PLATFORMS: Readonly<Record<PlatformId, { name: string; via: string }>> = {
  telegram: { name: 'Telegram', via: 'Bot API' },
  whatsapp: { name: 'WhatsApp', via: 'WhatsApp Web' },
  lark: { name: 'Lark', via: 'Open Platform' },
  discord: { name: 'Discord', via: 'Bot API' },
  slack: { name: 'Slack', via: 'Socket Mode' },
};

const LOGOS = { discord, slack, telegram, whatsapp };

export function MessagingPlatformIcon({ platform, size = 16 }: { platform: PlatformId; size?: number }) {
  const square = { width: size, height: size };
  if (platform !== 'lark') return <img alt="" src={LOGOS[platform]} style={square} className="shrink-0" />;
  // There is no freely licensed drawing of its logo.
  return (
    <span
      aria-hidden
      className="grid shrink-0 place-items-center rounded-[3px] bg-[#00d6b9] leading-none font-semibold text-[white] before:content-['L']"
      style={{ ...square, fontSize: Math.round(size * 0.6) }}
    />
  );
}
