import { randomBytes } from 'node:crypto';
import type { ButtonPress, IncomingMessage } from '../contract.ts';
import { withoutAddress } from '../socket/addressed-command.ts';
import type { LinkedFile } from '../socket/linked-files.ts';
import { withForwarded } from '../with-forwarded.ts';
import { decodeActionId, unescapeMarkup } from './format.ts';

interface SlackFile {
  id?: string;
  name?: string;
  mimetype?: string;
  size?: number;
  url_private?: string;
  url_private_download?: string;
}

/** Also the preview of a link, which is no part of the message. */
interface SharedMessage {
  is_share?: boolean;
  text?: string;
  files?: SlackFile[];
}

export interface MessageEvent {
  type?: string;
  subtype?: string;
  bot_id?: string;
  user?: string;
  channel?: string;
  channel_type?: string;
  ts?: string;
  /** The message that began its thread. */
  thread_ts?: string;
  /** Of a message with a thread, when it was last answered there. */
  latest_reply?: string;
  text?: string;
  files?: SlackFile[];
  attachments?: SharedMessage[];
}

export interface SlashCommand {
  command: string;
  text?: string;
  channel_id: string;
  user_id: string;
  trigger_id?: string;
}

export interface Interaction {
  type?: string;
  actions?: { action_id?: string; value?: string }[];
  channel?: { id?: string };
  message?: { ts?: string; text?: string };
  user?: { id?: string; name?: string; username?: string };
}

const forwardedIn = ({ attachments = [] }: MessageEvent) => attachments.filter(({ is_share }) => is_share);

/** A message is named after its time. */
export const timeOf = (ts?: string): number | undefined => Math.round(Number(ts) * 1000) || undefined;

/** What people write comes as these too: with a file, and in a thread when its channel is to see it as well. */
const WRITTEN = new Set([undefined, 'file_share', 'thread_broadcast']);

/** Nothing for what bots write, and for edits, joins and the like. */
export function readMessage(event: MessageEvent, botUserId?: string): IncomingMessage | undefined {
  const { type, subtype, user, channel, ts } = event;
  if (type !== 'message' || event.bot_id || !user || user === botUserId || !channel) return undefined;
  if (!WRITTEN.has(subtype)) return undefined;
  return {
    platform: 'slack',
    channelId: channel,
    messageId: ts ?? '',
    senderId: user,
    text: unescapeMarkup(
      withForwarded(
        withoutAddress(event.text ?? '', botUserId),
        forwardedIn(event).map(({ text }) => text),
      ),
    ),
    repliesTo: event.thread_ts,
    isGroup: event.channel_type !== 'im',
    timestamp: timeOf(ts) ?? Date.now(),
    raw: event,
  };
}

/** Slack keeps a line that begins with "/" for itself, and hands it over this way if the app has such a command. */
export function readSlashCommand(command: SlashCommand): IncomingMessage {
  return {
    platform: 'slack',
    channelId: command.channel_id,
    messageId: command.trigger_id ?? '',
    senderId: command.user_id,
    text: unescapeMarkup(`${command.command} ${command.text ?? ''}`).trim(),
    isGroup: !command.channel_id.startsWith('D'),
    timestamp: Date.now(),
  };
}

export function readPress({ type, actions, channel, message, user }: Interaction): ButtonPress | undefined {
  const action = actions?.[0];
  const buttonId = decodeActionId(action?.action_id);
  if (type !== 'block_actions' || !buttonId) return undefined;
  return {
    platform: 'slack',
    channelId: channel?.id ?? '',
    messageId: message?.ts ?? '',
    buttonId,
    data: action?.value,
    senderId: user?.id ?? '',
    senderName: user?.name,
    senderUsername: user?.username,
  };
}

/** A message can also link a file on any other server, which must not be shown the bot's token. */
export function readFiles(event: MessageEvent, botToken: string, apiUrl: string): LinkedFile[] {
  const files = [event, ...forwardedIn(event)].flatMap((message) => message.files ?? []);
  return files.flatMap((file) => {
    const url = URL.parse(file.url_private_download ?? file.url_private ?? '');
    const isSlack = url && (url.origin === new URL(apiUrl).origin || /^https:.*\.slack\.com$/.test(url.origin));
    if (!isSlack) return [];
    return {
      url: url.href,
      headers: { Authorization: `Bearer ${botToken}` },
      fileId: file.id ?? randomBytes(4).toString('hex'),
      fileName: file.name,
      mimeType: file.mimetype,
      fileSize: file.size,
    };
  });
}
