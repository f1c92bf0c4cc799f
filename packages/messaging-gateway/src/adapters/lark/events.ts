/*
 * Translates Lark's raw events into the platform-neutral messages and button presses of the
 * adapter contract. A message's JSON content is first reduced to text plus a list of file keys.
 * The mentions in the text are then named, and the files are wrapped in a function that fetches
 * them only when it is called. Card presses take a separate path and are given up when they lack
 * the ids that tie them to a sent card.
 */
import { randomBytes } from 'node:crypto';
import { parseJsonLine } from '@velto/shared/utils/disk/json-lines';
import type { MessagingLogger } from '../../logger.ts';
import type { ButtonPress, IncomingAttachment, IncomingMessage } from '../contract.ts';
import { downloadEach } from '../download-attachment.ts';
import type { LarkApi } from './api.ts';
import { stripMentionPrefix, type ButtonValue } from './format.ts';

interface UserIds {
  user_id?: string;
  open_id?: string;
  union_id?: string;
}

interface LarkMessage {
  message_id: string;
  /** The message that it answers. */
  parent_id?: string;
  chat_id: string;
  chat_type: string;
  message_type: string;
  content: string;
  create_time?: string;
  /** The text has only their keys. */
  mentions?: { key: string; name: string }[];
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

/**
 * Uses `||` and not `??`, so an empty id also gives way to the next kind. Without any id the
 * result is an empty string, not undefined.
 */
const senderIdOf = (ids?: UserIds) => ids?.user_id || ids?.open_id || ids?.union_id || '';
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Of a formatted message, which Lark's own input makes as soon as something in it is bold, a list or pasted code. */
interface PostElement {
  tag: string;
  text?: string;
  href?: string;
  user_id?: string;
  image_key?: string;
}

interface Content {
  text: string;
  files: { key: string; type: 'image' | 'file'; name: string }[];
}

/**
 * Four random bytes make eight hex digits, which keeps apart the names of files that arrive
 * without one.
 */
const mark = () => randomBytes(4).toString('hex');
const imageOf = (key: unknown) => ({ key: textOf(key), type: 'image' as const, name: `image-${mark()}.jpg` });

function toMarkdown({ tag, text = '', href, user_id: mention }: PostElement): string {
  if (tag === 'code_block') return `\`\`\`\n${text}\n\`\`\``;
  return mention ?? (href && href !== text ? `[${text}](${href})` : text);
}

/** Empty for a kind of message that is not supported. */
function readContent({ message_type: type, content: json }: LarkMessage): Content {
  // Content that parses to nothing becomes an empty object, so the reads below yield empty strings
  // instead of throwing.
  const content = parseJsonLine(json) ?? {};
  if (type === 'text') return { text: textOf(content.text), files: [] };
  if (type === 'image') return { text: '', files: [imageOf(content.image_key)] };
  if (type === 'file') {
    const name = textOf(content.file_name) || `file-${mark()}.bin`;
    return { text: '', files: [{ key: textOf(content.file_key), type, name }] };
  }
  if (type !== 'post' || !Array.isArray(content.content)) return { text: '', files: [] };
  const rows = content.content as PostElement[][];
  // Each row becomes one line, with the title in front. An absent title leaves an empty first
  // line, which the `trim` below removes.
  const lines = [textOf(content.title), ...rows.map((row) => row.map(toMarkdown).join(''))];
  const images = rows.flat().filter(({ tag }) => tag === 'img');
  return { text: lines.join('\n').trim(), files: images.map(({ image_key: key }) => imageOf(key)) };
}

const nameMentioned = (text: string, { mentions = [] }: LarkMessage): string =>
  text.replace(/@_user_\d+/g, (key) => {
    // A key without a listed name is left as it was written.
    const name = mentions.find((mention) => mention.key === key)?.name;
    return name ? `@${name}` : key;
  });

export function readMessage({ sender, message }: MessageEvent, api: LarkApi, log: MessagingLogger): IncomingMessage {
  const { message_id: messageId, chat_id: chatId, chat_type: chatType, message_type: messageType } = message;
  log.info('[lark] event received', { event: 'lark_event_received', messageType, chatType, chatId, messageId });
  const { text, files } = readContent(message);
  if (!text && files.length === 0) {
    const fields = { event: 'lark_unsupported_msg_type', messageType, messageId, chatId };
    log.info('[lark] dropped unsupported message type', fields);
  }
  return {
    platform: 'lark',
    channelId: chatId,
    messageId,
    senderId: senderIdOf(sender?.sender_id),
    text: nameMentioned(stripMentionPrefix(text), message),
    download: files.length > 0 ? () => downloadAll(files, messageId, api) : undefined,
    repliesTo: message.parent_id,
    isGroup: chatType !== 'p2p',
    timestamp: Number.parseInt(message.create_time ?? '', 10) || Date.now(),
    raw: message,
  };
}

const downloadAll = (files: Content['files'], messageId: string, api: LarkApi): Promise<IncomingAttachment[]> =>
  downloadEach(files, async ({ key, type, name }) => {
    // Only the key handed to the API is encoded; `fileId` keeps the raw one. Whatever the download
    // returns is spread last and overrides the fields before it.
    const downloaded = await api.download(messageId, encodeURIComponent(key), type, name);
    return { type: type === 'image' ? 'photo' : 'document', fileId: key, fileName: name, ...downloaded };
  });

/**
 * Gives undefined when the button's value lacks a button or message id, since the press could not
 * be matched to anything.
 */
export function readPress(event: CardAction, log: MessagingLogger): ButtonPress | undefined {
  const { context, action, operator } = event;
  // The chat id may stand in the context or on the event itself; the one in the context is
  // preferred.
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
