import type { Message } from 'grammy/types';
import { InputFile, type Api, type Bot } from 'grammy/web';
import { messageOf } from '@velto/shared/utils/message-of';
import { silentLogger } from '../../logger.ts';
import type {
  AdapterCapabilities,
  AdapterConfig,
  AdapterStatus,
  ButtonPress,
  ForumAdapter,
  IncomingMessage,
  InlineButton,
  SendOptions,
  SentMessageRef,
  TelegramChatInfo,
} from '../contract.ts';
import { apiRootOf, createClient, inTime, refusalCode } from './client.ts';
import { formatForTelegram } from './format.ts';
import { Polling } from './polling.ts';
import { Updates } from './updates.ts';

const BAD_REQUEST = 400;

/** For a preview Telegram would fetch whatever address a model wrote. */
const PLAIN = { link_preview_options: { is_disabled: true } };

const threadParams = (options?: SendOptions) => ({ message_thread_id: options?.threadId });

const refOf = (channelId: string, { message_id, date }: Message): SentMessageRef => ({
  platform: 'telegram',
  channelId,
  messageId: String(message_id),
  timestamp: date * 1000,
});

/** A text whose markup Telegram refuses is sent as it was written. */
async function withMarkup<Result>(text: string, send: (text: string, style: object) => Promise<Result>) {
  try {
    return await send(formatForTelegram(text), { ...PLAIN, parse_mode: 'HTML' });
  } catch (error) {
    if (refusalCode(error) !== BAD_REQUEST || /not modified/.test(messageOf(error))) throw error;
    return send(text, PLAIN);
  }
}

/** One workspace's bot, reached by long polling. */
export class TelegramAdapter implements ForumAdapter {
  readonly platform = 'telegram';
  readonly capabilities: AdapterCapabilities = {
    messageEditing: true,
    inlineButtons: true,
    maxButtons: 10,
    maxMessageLength: 4096,
    markdown: 'v2',
    webhookSupport: false,
  };
  readonly #updates = new Updates(silentLogger);
  #bot?: Bot;
  #polling?: Polling;
  #statusHandler?: (status: AdapterStatus) => void;

  async initialize({ token, endpoints, acceptedSupergroupChatId, logger = silentLogger }: AdapterConfig) {
    if (!token) throw new Error('Telegram bot token is required');
    const bot = (this.#bot = createClient(token, endpoints));
    this.#updates.log = logger;
    this.#updates.supergroupChatId ??= acceptedSupergroupChatId;
    this.#updates.listen(bot, `${apiRootOf(endpoints)}/file/bot${token}`);

    logger.info('[telegram] initializing');
    await inTime('deleteWebhook', (signal) => bot.api.deleteWebhook({ drop_pending_updates: false }, signal)).then(
      () => logger.info('[telegram] deleteWebhook ok'),
      (error: unknown) => logger.warn('[telegram] deleteWebhook failed (non-fatal):', { error: messageOf(error) }),
    );
    await inTime('bot.init', (signal) => bot.init(signal)).catch((error: unknown) => {
      logger.error('[telegram] bot.init failed:', { error: messageOf(error) });
      throw error;
    });
    logger.info('[telegram] bot.init ok', { username: bot.botInfo.username });

    // This adapter was destroyed meanwhile: its polling would throw out that of its successor.
    if (!this.#bot) return;
    this.#polling = new Polling(bot, logger, (status) => this.#statusHandler?.(status));
    this.#polling.start();
  }

  async destroy(): Promise<void> {
    this.#bot = undefined;
    await this.#polling?.stop();
  }

  isConnected(): boolean {
    return this.#polling?.isConnected ?? false;
  }

  onMessage(handler: (message: IncomingMessage) => Promise<void>): void {
    this.#updates.messageHandler = handler;
  }

  onButtonPress(handler: (press: ButtonPress) => Promise<void>): void {
    this.#updates.buttonHandler = handler;
  }

  onStatus(handler: (status: AdapterStatus) => void): void {
    this.#statusHandler = handler;
  }

  sendText(channelId: string, text: string, options?: SendOptions): Promise<SentMessageRef> {
    return this.#post(channelId, text, threadParams(options));
  }

  sendButtons(channelId: string, text: string, buttons: InlineButton[], options?: SendOptions) {
    const inline_keyboard = buttons.map(({ id, label }) => [{ text: label, callback_data: id }]);
    return this.#post(channelId, text, { ...threadParams(options), reply_markup: { inline_keyboard } });
  }

  async editMessage(channelId: string, messageId: string, text: string): Promise<void> {
    await withMarkup(text, (body, style) =>
      this.#api.editMessageText(Number(channelId), Number(messageId), body, style),
    );
  }

  async sendFile(channelId: string, file: Buffer, fileName: string, caption?: string, options?: SendOptions) {
    // The library writes the name into a header as it is.
    const document = new InputFile(file, fileName.replace(/[\r\n";]/g, '_'));
    const sent = await this.#api.sendDocument(Number(channelId), document, { caption, ...threadParams(options) });
    return refOf(channelId, sent);
  }

  async sendTyping(channelId: string, options?: SendOptions): Promise<void> {
    await this.#quietly((api) => api.sendChatAction(Number(channelId), 'typing', threadParams(options)));
  }

  async clearButtons(channelId: string, messageId: string): Promise<void> {
    const change = { reply_markup: { inline_keyboard: [] } };
    await this.#quietly((api) => api.editMessageReplyMarkup(Number(channelId), Number(messageId), change));
  }

  getBotInfo() {
    if (!this.#bot?.isInited()) return null;
    const { id, username, first_name } = this.#bot.botInfo;
    return { id, username, firstName: first_name };
  }

  async getChatInfo(chatId: string): Promise<TelegramChatInfo | null> {
    const chat = await this.#quietly((api) => api.getChat(Number(chatId)));
    if (!chat) return null;
    if (chat.type !== 'supergroup') return { type: chat.type, title: chat.title };
    return { type: chat.type, isForum: chat.is_forum ?? false, title: chat.title || `Group ${chatId}` };
  }

  setAcceptedSupergroupChatId(chatId: string | undefined): void {
    this.#updates.supergroupChatId = chatId;
    const fields = { event: 'telegram_supergroup_set', supergroupChatId: chatId ?? null };
    this.#updates.log.info('[telegram] accepted supergroup updated', fields);
  }

  async createForumTopic(chatId: string, name: string) {
    const topic = await this.#api.createForumTopic(Number(chatId), name);
    return { threadId: topic.message_thread_id, name: topic.name };
  }

  get #api(): Api {
    if (!this.#bot) throw new Error('Telegram adapter not initialized');
    return this.#bot.api;
  }

  async #post(channelId: string, text: string, params: Parameters<Api['sendMessage']>[2]): Promise<SentMessageRef> {
    const send = (body: string, style: object) =>
      this.#api.sendMessage(Number(channelId), body, { ...style, ...params });
    return refOf(channelId, await withMarkup(text, send));
  }

  async #quietly<Result>(call: (api: Api) => Promise<Result>): Promise<Result | undefined> {
    return this.#bot && call(this.#bot.api).catch(() => undefined);
  }
}
