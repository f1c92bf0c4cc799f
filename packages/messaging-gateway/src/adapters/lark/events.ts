import { randomBytes } from 'node:crypto';
import { parseJsonLine } from '@velto/shared/utils/disk/json-lines';
import type { MessagingLogger } from '../../logger.ts';
import type { ButtonPress, IncomingMessage } from '../contract.ts';
import type { LarkApi } from './api.ts';
import { stripMentionPrefix, type ButtonValue } from './format.ts';

interface UserIds {
  user_id?: string;
  open_id?: string;
  union_id?: string;
}

interface LarkMessage {
  message_id: string;
  chat_id: string;
  chat_type: string;
  message_type: string;
  content: string;
  create_time?: string;
}

export interface MessageEvent {
  sender?: { sender_id?: UserIds };
  message: LarkMessage;
}

export interface CardAction {
  event_id?: string;
  context?: { open_chat_id?: string; open_message_id?: string };
  open_chat_id?: string;
  action?: { tag?: string; value?: Partial<ButtonValue> };
  operator?: UserIds;
}

const senderIdOf = (ids?: UserIds) => ids?.user_id || ids?.open_id || ids?.union_id || '';
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Nothing for a kind of message that is not supported, or a file without its key. */
export function readMessage(
  { sender, message }: MessageEvent,
  api: LarkApi,
  log: MessagingLogger,
): IncomingMessage | undefined {
  const { message_id: messageId, chat_id: chatId, chat_type: chatType, message_type: messageType } = message;
  log.info('[lark] event received', { event: 'lark_event_received', messageType, chatType, chatId, messageId });
  const incoming: IncomingMessage = {
    platform: 'lark',
    channelId: chatId,
    messageId,
    senderId: senderIdOf(sender?.sender_id),
    text: '',
    isGroup: chatType !== 'p2p',
    timestamp: Number.parseInt(message.create_time ?? '', 10) || Date.now(),
    raw: message,
  };
  if (messageType === 'text') {
    return { ...incoming, text: stripMentionPrefix(textOf(parseJsonLine(message.content)?.text)) };
  }
  if (messageType === 'image' || messageType === 'file') {
    const download = downloadOf(message, api, log);
    return download && { ...incoming, download };
  }
  const fields = { event: 'lark_unsupported_msg_type', messageType, messageId, chatId };
  log.info('[lark] dropped unsupported message type', fields);
  return undefined;
}

function downloadOf(
  { message_id: messageId, message_type: type, content: json }: LarkMessage,
  api: LarkApi,
  log: MessagingLogger,
): IncomingMessage['download'] {
  const content = parseJsonLine(json);
  const isImage = type === 'image';
  const fileKey = textOf(isImage ? content?.image_key : content?.file_key);
  if (!fileKey) {
    log.warn('[lark] attachment missing key', { event: 'lark_attachment_no_key', messageId });
    return undefined;
  }

  const mark = randomBytes(4).toString('hex');
  const fileName = isImage ? `image-${mark}.jpg` : textOf(content?.file_name) || `file-${mark}.bin`;
  return async () => {
    const downloaded = await api.download(messageId, encodeURIComponent(fileKey), type, fileName);
    return [{ type: isImage ? 'photo' : 'document', fileId: fileKey, fileName, ...downloaded }];
  };
}

export function readPress(event: CardAction, log: MessagingLogger): ButtonPress | undefined {
  const { context, action, operator } = event;
  const chatId = context?.open_chat_id ?? event.open_chat_id ?? '';
  const fields = { event: 'lark_card_action_received', chatId, tag: action?.tag, hasValue: Boolean(action?.value) };
  log.info('[lark] card action received', fields);

  const { buttonId, messageId, data } = action?.value ?? {};
  if (!buttonId || !messageId) {
    log.warn('[lark] card action missing correlation ids', { event: 'lark_card_action_no_ids', operator });
    return undefined;
  }
  return {
    platform: 'lark',
    channelId: chatId,
    // A card that is pressed at once does not know its own id yet.
    messageId: context?.open_message_id ?? messageId,
    senderId: senderIdOf(operator),
    buttonId,
    data,
  };
}
