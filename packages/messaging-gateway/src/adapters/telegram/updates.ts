import type { Message } from 'grammy/types';
import type { Bot, Context, Filter } from 'grammy/web';
import { messageOf } from '@velto/shared/utils/message-of';
import type { MessagingLogger } from '../../logger.ts';
import type { ButtonPress, ChatEvent, IncomingMessage } from '../contract.ts';
import { downloadEach } from '../download-attachment.ts';
import { handledSoon } from '../handled-soon.ts';
import { MessageParts } from '../message-parts.ts';
import { withForwarded } from '../with-forwarded.ts';
import { downloadToTemp, MEDIA_TYPES, type MediaType } from './media.ts';

/** This command passes from any chat, or no group could ever be paired. */
const PAIR_ATTEMPT = /^\/pair(\s|@|$)/i;
const ADDRESSED_COMMAND = /^(\s*\/\w+)@(\w+)/;
/** What people write without a word or a file. They are told that it was not read, instead of waiting for an answer. */
const WORDLESS = ['sticker', 'video_note', 'location', 'contact', 'poll', 'dice'] as const;
/** Telegram's apps cut a text that is too long for one message, anywhere in the second half of what one takes. */
const SHORTEST_PIECE = 2048;
/** The parts of a message come right after each other. */
const PAUSE_MS = 1000;

type MessageContext = Filter<Context, 'message'>;

/** Turns a bot's updates into messages and presses: those of private chats and of the one paired supergroup. */
export class Updates {
  messageHandler?: (message: IncomingMessage) => Promise<void>;
  buttonHandler?: (press: ButtonPress) => Promise<void>;
  supergroupChatId?: string;
  log: MessagingLogger;
  readonly #parts = new MessageParts<Message>(PAUSE_MS);

  constructor(log: MessagingLogger) {
    this.log = log;
  }

  listen(bot: Bot, fileRoot: string): void {
    // Telegram repeats what is left of a batch after a stop; handled now, it would be handled twice.
    const updates = bot.filter((context) => bot.isRunning() && !isForAnotherBot(context));
    const texts = ['message:text', ...WORDLESS.map((kind) => `message:${kind}` as const)] as const;
    updates.on([...texts], (context) => handledSoon(this.#inBackground(this.#onText(context, fileRoot))));
    for (const type of MEDIA_TYPES) {
      updates.on(`message:${type}`, (context) => void this.#inBackground(this.#onMedia(context, type, fileRoot)));
    }
    updates.on('callback_query:data', (context) => void this.#inBackground(this.#onPress(context)));
  }

  /** The library takes no update while a handler runs, and ends the polling when one fails. */
  async #inBackground(handling: Promise<void>): Promise<void> {
    await handling.catch((error: unknown) =>
      this.log.error('[telegram] update handler failed:', { error: messageOf(error) }),
    );
  }

  async #onText(context: MessageContext, fileRoot: string): Promise<void> {
    const { message } = context;
    const { text = '', chat, message_thread_id: topic, from } = message;
    if (!PAIR_ATTEMPT.test(text) && !this.#isAcceptedChat(context, 'message:text')) return;
    const writer = `${chat.id} ${topic} ${from.id}`;
    const isPiece = text.length > SHORTEST_PIECE || this.#parts.isExpecting(writer);
    if (!isPiece || !text || text.startsWith('/')) return this.messageHandler?.(toIncomingMessage(context));
    const parts = this.#parts.take(writer, message);
    // Not waited for, or the next piece would not arrive.
    if (parts) void this.#inBackground(this.#handOver(context, parts, fileRoot));
  }

  async #onMedia(context: MessageContext, type: MediaType, fileRoot: string): Promise<void> {
    if (!this.#isAcceptedChat(context, `message:${type}`)) return;
    const { message } = context;
    const album = message.media_group_id;
    const parts = album ? this.#parts.take(album, message) : [message];
    if (parts) await this.#handOver(context, parts, fileRoot);
  }

  async #handOver(context: MessageContext, parts: Message[] | Promise<Message[]>, fileRoot: string): Promise<void> {
    const incoming = toIncomingMessage(context);
    incoming.download = async () => {
      const whole = await parts;
      incoming.text = whole.map(textOf).filter(Boolean).join('\n');
      const files = whole.filter(({ text }) => text === undefined);
      return downloadEach(files, (part) => downloadToTemp(context.api, fileRoot, part));
    };
    await this.messageHandler?.(incoming);
  }

  async #onPress(context: Filter<Context, 'callback_query:data'>): Promise<void> {
    if (!this.buttonHandler) return;
    const began = Date.now();
    // Also in a chat that is refused: the button spins until it is answered.
    context.answerCallbackQuery().catch(() => {});
    if (!this.#isAcceptedChat(context, 'callback_query:data')) return;

    const { data } = context.callbackQuery;
    const press = { ...toChatEvent(context), buttonId: data, data };
    const fields = { buttonId: data, senderId: press.senderId };
    this.log.info('[telegram] callback_query received', { event: 'telegram_callback_received', ...fields });
    try {
      await this.buttonHandler(press);
    } finally {
      const handled = { event: 'telegram_callback_handled', ...fields, elapsedMs: Date.now() - began };
      this.log.info('[telegram] callback_query handler returned', handled);
    }
  }

  #isAcceptedChat({ chat }: Context, handler: string): boolean {
    if (chat && (chat.type === 'private' || String(chat.id) === this.supergroupChatId)) return true;
    const fields = { event: 'telegram_chat_rejected', handler, chatType: chat?.type, chatId: chat?.id };
    this.log.info('[telegram] ignored non-accepted chat update', fields);
    return false;
  }
}

/** A bot that manages topics hears every command of its group, and "/stop@other_bot" must not stop our agent. */
function isForAnotherBot({ chat, message, me }: Context): boolean {
  const [, , name] = ADDRESSED_COMMAND.exec(message?.text ?? message?.caption ?? '') ?? [];
  return name !== undefined && chat?.type !== 'private' && name.toLowerCase() !== me.username.toLowerCase();
}

function toChatEvent({ chat, msg, from }: Context): ChatEvent {
  return {
    platform: 'telegram',
    channelId: String(chat?.id ?? ''),
    // A reply in the general topic has a thread id too, which names no topic.
    threadId: msg?.is_topic_message ? msg.message_thread_id : undefined,
    messageId: String(msg?.message_id ?? ''),
    senderId: String(from?.id ?? ''),
    senderName: from?.first_name || undefined,
    senderUsername: from?.username || undefined,
    senderIsBot: from?.is_bot || undefined,
  };
}

/** Telegram keeps the address of a link apart from its words. */
function withAddresses({ text, entities, caption = '', caption_entities }: Message): string {
  const links = (entities ?? caption_entities ?? []).filter((entity) => entity.type === 'text_link');
  return links.reduceRight((words, { offset, length, url }) => {
    const end = offset + length;
    return `${words.slice(0, offset)}[${words.slice(offset, end)}](${url})${words.slice(end)}`;
  }, text ?? caption);
}

/**
 * In groups Telegram writes "/status@name_of_bot", and the agent would know no command of that name. The words of others
 * it gives as the sender's own when they are forwarded.
 */
function textOf(message: Message): string {
  const { forward_origin: origin, from } = message;
  const words = withAddresses(message);
  const isOwn = !origin || (origin.type === 'user' && origin.sender_user.id === from?.id);
  return isOwn ? words.replace(ADDRESSED_COMMAND, '$1') : withForwarded('', [words]);
}

function toIncomingMessage(context: MessageContext): IncomingMessage {
  const { message } = context;
  return {
    ...toChatEvent(context),
    text: textOf(message),
    repliesTo: message.reply_to_message && String(message.reply_to_message.message_id),
    isGroup: message.chat.type !== 'private',
    timestamp: message.date * 1000,
    raw: message,
  };
}
