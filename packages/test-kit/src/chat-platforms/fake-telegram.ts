/*
 * Answers a bot's HTTP calls in the manner of the Telegram Bot API, and lets a test play the
 * people on the other side. What a person does goes through `#push` into the list of updates,
 * which the bot fetches with `getUpdates`; what the bot sends is kept as messages that `received`
 * returns. A call passes the token check, then the failures planned with `failNext`, and only then
 * reaches a file, the poll or `#call`. Messages, updates, topics and files draw their numbers from
 * one counter, so those of one kind need not be consecutive.
 */
import { EventEmitter, once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as readText } from 'node:stream/consumers';
import type { FakeBotMessage, FakeChatPlatform } from './fake-chat-platform.ts';

export const FAKE_TELEGRAM_TOKEN = '4711:fake-telegram-token';

const BOT = { id: 4711, is_bot: true, first_name: 'Fake Bot', username: 'fake_bot' };
const MAX_TEXT_LENGTH = 4096;
const MAX_BUTTON_BYTES = 64;

interface Params {
  chat_id?: number | string;
  message_id?: number;
  message_thread_id?: number;
  text?: string;
  caption?: string;
  parse_mode?: string;
  reply_markup?: { inline_keyboard: { text: string; callback_data: string }[][] };
  file?: FakeBotMessage['file'];
  file_id?: string;
  offset?: number;
  timeout?: number;
  name?: string;
}

/**
 * Thrown while a call is handled, it becomes an `ok: false` answer with its code as the HTTP
 * status too. Other errors leave `#answer` and cut the connection.
 */
class Refusal extends Error {
  readonly code: number;

  constructor(code: number, description: string) {
    super(description);
    this.code = code;
  }
}

/** People have their number as their id; every negative id is a supergroup with topics. */
const chatOf = (id: number) =>
  id > 0 ? { id, type: 'private' } : { id, type: 'supergroup', title: 'Fake Forum', is_forum: true };
const now = () => Math.floor(Date.now() / 1000);
const userOf = (id: number) => ({ id, is_bot: false, first_name: `Person ${id}`, username: `person${id}` });

export async function startFakeTelegram(): Promise<FakeTelegram> {
  const telegram = new FakeTelegram();
  await telegram.listen();
  return telegram;
}

/** The Bot API on loopback, for the one bot of `FAKE_TELEGRAM_TOKEN`. */
export class FakeTelegram implements FakeChatPlatform {
  endpoint = '';
  /** Every call of a method, oldest first. */
  readonly calls: { method: string; params: Params }[] = [];
  readonly #server = createServer((request, response) => {
    this.#answer(request, response).catch(() => response.destroy());
  });
  readonly #arrivals = new EventEmitter().setMaxListeners(0);
  readonly #chatOfMessage = new Map<FakeBotMessage, number>();
  readonly #topicOfMessage = new Map<FakeBotMessage, number>();
  readonly #files = new Map<string, string>();
  readonly #failures: { method: string; refusal?: Refusal }[] = [];
  #updates: { update_id: number }[] = [];
  #lastId = 0;

  async listen(): Promise<void> {
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    this.endpoint = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  say(person: number, text: string): void {
    this.post(person, person, { text });
  }

  sendFile(person: number, name: string, content: string, caption: string): void {
    this.post(person, person, { caption, document: { ...this.store(content), file_name: name } });
  }

  press(person: number, message: FakeBotMessage, buttonId: string): void {
    // Both maps are keyed by the object itself, so `message` must be one that `received` returned,
    // not a copy.
    const topic = this.#topicOfMessage.get(message);
    const pressed = {
      message_id: Number(message.id),
      date: 1,
      chat: chatOf(this.#chatOfMessage.get(message)!),
      ...(topic && { message_thread_id: topic, is_topic_message: true }),
    };
    // The id is taken before `#push` counts on: with the counter at 7 the callback gets 7 and its
    // update 8.
    this.#push({ callback_query: { id: `${this.#lastId}`, from: userOf(person), message: pressed, data: buttonId } });
  }

  received(chatId: number): FakeBotMessage[] {
    return [...this.#chatOfMessage].filter(([, id]) => id === chatId).map(([message]) => message);
  }

  /** A message of any kind in any chat, with the fields of the Bot API. */
  post(person: number, chatId: number, fields: object): void {
    this.#push({
      message: { message_id: ++this.#lastId, date: now(), from: userOf(person), chat: chatOf(chatId), ...fields },
    });
  }

  /** Keeps a file for the bot to fetch. */
  store(content: string): { file_id: string } {
    const file_id = `file_${++this.#lastId}`;
    this.#files.set(file_id, content);
    return { file_id };
  }

  /** Refuses the next call of the method, or without a code cuts its connection. A waiting poll is ended for it. */
  failNext(method: string, code?: number, description = 'Refused'): void {
    this.#failures.push({ method, refusal: code ? new Refusal(code, description) : undefined });
    // A poll that already waits has passed the check for failures. This wakes it to return its
    // list, and the next `getUpdates` meets the failure.
    this.#arrivals.emit('update');
  }

  async close(): Promise<void> {
    const closed = once(this.#server.close(), 'close');
    this.#server.closeAllConnections();
    await closed;
  }

  #push(update: object): void {
    this.#updates.push({ update_id: ++this.#lastId, ...update });
    this.#arrivals.emit('update');
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // For a download the last group is the file's id, so `failNext` can name that in place of a
    // method. A path that doesn't match leaves the token undefined and ends in 401.
    const [, isFile, token, method = ''] = /^(\/file)?\/bot([^/]*)\/(.*)$/.exec(request.url ?? '') ?? [];
    try {
      if (token !== FAKE_TELEGRAM_TOKEN) throw new Refusal(401, 'Unauthorized');
      const params = isFile ? {} : await readParams(request);
      this.calls.push({ method, params });
      const index = this.#failures.findIndex((failure) => failure.method === method);
      // The planned failure is removed as it is used, so it hits one call. Without a refusal the
      // plain error ends in `response.destroy()`.
      if (index >= 0) throw this.#failures.splice(index, 1)[0]!.refusal ?? new Error('Cut');
      if (isFile) return void response.end(this.#files.get(method));
      const result = method === 'getUpdates' ? await this.#poll(params) : this.#call(method, params);
      response.end(JSON.stringify({ ok: true, result }));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      const body = { ok: false, error_code: error.code, description: error.message };
      response.writeHead(error.code).end(JSON.stringify(body));
    }
  }

  /** An update is repeated until a poll with a higher offset confirms it. */
  async #poll({ offset = 0, timeout }: Params): Promise<object[]> {
    // With updates 5 and 8, an offset of 6 drops 5 for good and returns 8.
    this.#updates = this.#updates.filter(({ update_id }) => update_id >= offset);
    // A missing or zero `timeout` returns at once; a positive one waits until `#push` or
    // `failNext` emits, whatever its size.
    const mayWait = timeout && this.#updates.length === 0;
    if (mayWait) await once(this.#arrivals, 'update');
    return this.#updates;
  }

  #call(method: string, params: Params): unknown {
    // Form uploads carry the id as a string, while `received` compares numbers strictly.
    const chatId = Number(params.chat_id);
    switch (method) {
      case 'getMe':
        return BOT;
      case 'getChat':
        return chatOf(chatId);
      case 'getFile':
        // The path is the id itself, since a download looks up the last part of its address in
        // `#files`.
        return { file_id: params.file_id, file_path: params.file_id };
      case 'createForumTopic':
        return { message_thread_id: ++this.#lastId, name: params.name };
      case 'sendMessage':
      case 'sendDocument': {
        const id = ++this.#lastId;
        // `shownText` and `buttonsOf` may refuse; both run before the message is kept, so a
        // refused one doesn't show in `received`.
        const message = { id: `${id}`, text: shownText(params), buttons: buttonsOf(params), file: params.file };
        this.#chatOfMessage.set(message, chatId);
        if (params.message_thread_id) this.#topicOfMessage.set(message, params.message_thread_id);
        return { message_id: id, date: now() };
      }
      case 'editMessageText':
      case 'editMessageReplyMarkup': {
        const message = this.received(chatId).find(({ id }) => Number(id) === params.message_id);
        if (!message) throw new Refusal(400, 'Bad Request: message to edit not found');
        // The stored object is changed in place, so a test that holds it sees the edit. Without a
        // text the old one stays, whereas buttons are replaced on each edit and vanish when no
        // keyboard is sent.
        if (params.text) message.text = shownText(params);
        message.buttons = buttonsOf(params);
        return true;
      }
      default:
        return true;
    }
  }
}

function shownText({ caption = '', text = caption, parse_mode }: Params): string {
  const characters: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"' };
  // Any parse mode is read as HTML. Tags leave `name` undefined and vanish, as do named entities
  // outside the table. The single pass doesn't decode what it has just produced, so an escaped
  // entity comes out as that entity's own text.
  const shown = parse_mode ? text.replace(/<[^>]*>|&(\w+);/g, (_, name: string) => characters[name] ?? '') : text;
  if (shown.length > MAX_TEXT_LENGTH) throw new Refusal(400, 'Bad Request: message is too long');
  return shown;
}

function buttonsOf({ reply_markup }: Params): FakeBotMessage['buttons'] {
  return (reply_markup?.inline_keyboard.flat() ?? []).map(({ text, callback_data }) => {
    // Bytes count, not characters: 64 ASCII letters pass, while 22 euro signs make 66 bytes and
    // are refused.
    if (Buffer.byteLength(callback_data) > MAX_BUTTON_BYTES) throw new Refusal(400, 'Bad Request: BUTTON_DATA_INVALID');
    return { id: callback_data, label: text };
  });
}

/** Uploads are taken apart by hand: the library leaves file names unquoted, which Node's own reader refuses. */
async function readParams(request: IncomingMessage): Promise<Params> {
  const body = await readText(request);
  const boundary = /boundary=(.+)/.exec(request.headers['content-type'] ?? '')?.[1];
  if (!boundary) return JSON.parse(body || '{}') as Params;
  const entries = body.split(`--${boundary}`).flatMap((part) => {
    // A part with a file name becomes the `file` parameter whatever its field is called; others
    // keep their field name and a string value. The greedy last group runs to the part's final
    // line break, so line breaks inside a file survive.
    const [, field, name, content] = /name="(.+?)"(?:;filename=([^\r]+))?.*?\r\n\r\n(.*)\r\n$/s.exec(part) ?? [];
    if (!field) return [];
    return [name ? ['file', { name, content }] : [field, content]];
  });
  return Object.fromEntries(entries) as Params;
}
