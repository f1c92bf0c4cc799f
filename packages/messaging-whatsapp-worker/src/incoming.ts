import { randomBytes } from 'node:crypto';
import type { IncomingAttachment } from '@velto/messaging-gateway/adapters/contract';
import { isGroupChat, type IncomingEvent } from '@velto/messaging-gateway/adapters/whatsapp/protocol';
import type { Account, LibraryMessage, Media, MessageContent } from './library.ts';

/**
 * What we send comes back as the user's own message. It is known by its id rather than from memory, which also holds
 * after a restart, and for a second workspace on the same account: the two would answer each other for ever.
 */
const OWN_ID_PREFIX = '3EB07E1707';
const PERSON = /@(s\.whatsapp\.net|lid)$/;

export const newMessageId = (): string => OWN_ID_PREFIX + randomBytes(6).toString('hex').toUpperCase();

/** "4915:3@s.whatsapp.net" is the third device of "4915@s.whatsapp.net". */
export const withoutDevice = (id: string): string => id.replace(/:\d+@/, '@');

export type Origin = Pick<IncomingEvent, 'channelId' | 'messageId' | 'senderId'>;

/** Where a message comes from, if it is meant for the gateway at all. */
export function originOf({ key }: LibraryMessage, account: Account, selfChatMode: boolean): Origin | undefined {
  const { id: messageId, remoteJid, fromMe, participant } = key;
  if (!messageId || !remoteJid || messageId.startsWith(OWN_ID_PREFIX)) return undefined;
  const channelId = withoutDevice(remoteJid);
  const self = withoutDevice(account.id);
  const isSelfChat = channelId === self || channelId === withoutDevice(account.lid ?? '');
  if (isSelfChat) return fromMe ? { channelId: self, messageId, senderId: self } : undefined;
  if (selfChatMode || fromMe) return undefined;

  const sender = isGroupChat(channelId) ? participant : channelId;
  return sender && PERSON.test(sender) ? { channelId, messageId, senderId: withoutDevice(sender) } : undefined;
}

export function mediaOf(content: MessageContent): (Media & Pick<IncomingAttachment, 'type'>) | undefined {
  const { imageMessage, documentMessage, audioMessage, videoMessage } = content;
  if (imageMessage) return { ...imageMessage, type: 'photo' };
  if (documentMessage) return { ...documentMessage, type: 'document' };
  if (videoMessage) return { ...videoMessage, type: 'video' };
  if (audioMessage) return { ...audioMessage, type: audioMessage.ptt ? 'voice' : 'audio' };
  return undefined;
}

export const textOf = (content: MessageContent): string =>
  content.conversation || content.extendedTextMessage?.text || mediaOf(content)?.caption || '';
