import type { MessagingConfig, PlatformId } from '@velto/shared/protocol/messaging';
import type { ChatAdapter } from './adapters/contract.ts';

/** A channel, or one topic of it. The channel itself is another chat than each of its topics. */
export interface Chat {
  platform: PlatformId;
  channelId: string;
  threadId?: number;
}

export const chatOf = ({ platform, channelId, threadId }: Chat): Chat => ({ platform, channelId, threadId });

export const isSameChat = (a: Chat, b: Chat): boolean =>
  a.platform === b.platform && a.channelId === b.channelId && a.threadId === b.threadId;

export async function reply(adapter: ChatAdapter, { channelId, threadId }: Chat, text: string): Promise<void> {
  await adapter.sendText(channelId, text, { threadId });
}

/** Telegram gives groups negative ids, and of them only the workspace's supergroup is listened to. */
export const isForeignGroup = ({ platform, channelId }: Chat, { platforms }: MessagingConfig): boolean =>
  platform === 'telegram' && channelId.startsWith('-') && channelId !== platforms.telegram?.supergroup?.chatId;
