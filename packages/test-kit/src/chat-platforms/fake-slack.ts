/*
 * Plays Slack's Web API and Socket Mode for a single app. What people write, send or press goes to
 * the bot's socket in envelopes, and message events also go into a history that the bot can page
 * through. Calls of the bot arrive as forms, and `#call` picks the answer by method name and keeps
 * what was posted as messages for the test. A file takes three steps that share one id: ask for an
 * address, upload to it, then complete the upload in a channel.
 */
import type { WebSocket } from 'ws';
import type { FakeBotMessage, FakeChatPlatform } from './fake-chat-platform.ts';
import { FakeSocketPlatform } from './fake-socket-platform.ts';

export const FAKE_SLACK_CREDENTIALS = { botToken: 'xoxb-fake-bot', appToken: 'xapp-1-AFAKE-fake-app' };

const MAX_SECTION_LENGTH = 3000;
const MAX_EDIT_LENGTH = 4000;

interface Message {
  ts: string;
  channel: string;
  subtype?: string;
  thread_ts?: string;
}

interface Block {
  text?: { text: string };
  elements?: { action_id: string; text: { text: string } }[];
}

/**
 * A refusal keeps HTTP status 200; only `ok` tells that the call failed.
 */
const refusal = (error: string) => Response.json({ ok: false, error });
const success = (fields: object = {}) => Response.json({ ok: true, ...fields });

export const startFakeSlack = (): Promise<FakeSlack> => new FakeSlack().listen();

/** The Web API and Socket Mode on loopback, for the one app of `FAKE_SLACK_CREDENTIALS`. */
class FakeSlack extends FakeSocketPlatform implements FakeChatPlatform {
  readonly #history: Message[] = [];

  chatOf = (person: number) => `D${person}`;

  say(person: number, text: string): void {
    // "/stop now" gives "/stop" and "now", and the rest may span lines. Other text doesn't match
    // and becomes a normal message. Commands don't enter the history.
    const [, command, rest] = /^(\/\S+) ?(.*)$/s.exec(text) ?? [];
    if (!command) return this.post(person, { text });
    this.#envelope('slash_commands', { command, text: rest, channel_id: this.chatOf(person), user_id: `U${person}` });
  }

  sendFile(person: number, name: string, content: string, text: string): void {
    const id = this.store(content);
    const file = { id, name, size: Buffer.byteLength(content), url_private: `${this.endpoint}/files/${id}` };
    this.post(person, { text, subtype: 'file_share', files: [file] });
  }

  press(person: number, message: FakeBotMessage, buttonId: string): void {
    // `contentOf` strips the "velto:" prefix from the ids it shows, so it has to be put back here.
    this.#envelope('interactive', {
      type: 'block_actions',
      actions: [{ action_id: `velto:${buttonId}` }],
      channel: { id: this.chatOfMessage(message) },
      message: { ts: message.id, text: message.text },
      user: { id: `U${person}` },
    });
  }

  /** A message event with any fields. */
  post(person: number, fields: object): void {
    const place = { channel: this.chatOf(person), channel_type: 'im' };
    const event = { type: 'message', user: `U${person}`, ts: this.nextId(), ...place, ...fields };
    // Newest first, which `#list` relies on for its order and for the latest reply.
    this.#history.unshift(event);
    this.#envelope('events_api', { event });
  }

  /**
   * Milliseconds become seconds with a fraction: 1700000000123 gives "1700000000.123". Closing
   * zeros drop out, so times are compared as numbers and only matched as strings.
   */
  protected override nextId(): string {
    return String(Number(super.nextId()) / 1000);
  }

  protected greet(socket: WebSocket): void {
    socket.send(JSON.stringify({ type: 'hello' }));
    this.listenOn(socket);
  }

  protected async answer(request: Request, path: string): Promise<Response> {
    const [, kind, name = ''] = path.split('/');
    const { botToken, appToken } = FAKE_SLACK_CREDENTIALS;
    // Only the request for a socket address takes the app token; everything else, files and
    // uploads included, takes the bot token.
    const token = name === 'apps.connections.open' ? appToken : botToken;
    if (this.isRevoked || request.headers.get('authorization') !== `Bearer ${token}`) return refusal('invalid_auth');
    if (kind === 'files') return new Response(this.files.get(name));

    // Some calls have no body, and `formData` would throw on them.
    const form = request.headers.has('content-type') ? await request.formData() : new FormData();
    if (kind !== 'upload') return this.#call(name, Object.fromEntries(form) as Record<string, string>);
    this.files.set(name, await (form.get('body') as File).text());
    return new Response('OK');
  }

  #envelope(type: string, payload: object): void {
    this.push(JSON.stringify({ type, envelope_id: this.nextId(), payload }));
  }

  /** Of a channel what stands in it, newest first; of a thread its beginning, and then its replies. */
  #list({ channel, ts, oldest = '0', limit, cursor = '0' }: Record<string, string>): Response {
    // The replies keep the order of the history, so the first one is the latest.
    const repliesTo = (parent?: string) => this.#history.filter((it) => it.thread_ts === parent);
    const inChannel = this.#history
      .filter((it) => it.channel === channel && isInChannel(it))
      .map((it) => ({ ...it, latest_reply: repliesTo(it.ts)[0]?.ts }));
    // The beginning is put after the replies, and reversing then gives beginning, oldest reply,
    // newest reply. `ts` must name a message that stands in the channel.
    const found = ts ? [...repliesTo(ts), inChannel.find((it) => it.ts === ts)!].reverse() : inChannel;
    // The beginning of a thread stays in however old it is; the rest must be strictly newer than
    // `oldest`.
    const asked = found.filter((it) => it.ts === ts || Number(it.ts) > Number(oldest));
    const end = Number(cursor) + Number(limit);
    // The cursor is an offset: five messages at a limit of 2 give "2", then "4", then an empty
    // cursor that ends the paging. Without a limit the page is empty.
    const next_cursor = end < asked.length ? String(end) : '';
    return success({ messages: asked.slice(Number(cursor), end), response_metadata: { next_cursor } });
  }

  #call(method: string, params: Record<string, string>): Response {
    switch (method) {
      case 'auth.test':
        return success({ user_id: 'UBOT', user: 'fake_bot' });
      case 'apps.connections.open':
        return success({ url: this.socketUrl });
      case 'conversations.history':
      case 'conversations.replies':
        if (this.meetsRateLimit()) return new Response('', { status: 429, headers: { 'retry-after': '1' } });
        return this.#list(params);
      case 'chat.postMessage':
        if (this.meetsRateLimit()) return new Response('', { status: 429, headers: { 'retry-after': '1' } });
        return success({
          ts: this.addMessage(params.channel!, { ...contentOf(params), hasPreviews: unfurls(params) }).id,
        });
      case 'chat.update': {
        const message = this.findMessage(params.ts);
        if (!message) return refusal('message_not_found');
        // Measured on the raw `text`, before entities are turned back; 4000 characters still pass.
        if (params.text!.length > MAX_EDIT_LENGTH) return refusal('msg_too_long');
        // Replaces the buttons too, so an update without blocks removes them. The preview mark
        // stays as it was posted.
        Object.assign(message, contentOf(params));
        return success();
      }
      case 'files.getUploadURLExternal': {
        const id = this.nextId();
        return success({ file_id: id, upload_url: `${this.endpoint}/upload/${id}` });
      }
      case 'files.completeUploadExternal': {
        // Only the first file is taken, and its content must have been uploaded under this id
        // before.
        const [{ id, title }] = JSON.parse(params.files!) as [{ id: string; title: string }];
        const file = { name: title, content: this.files.get(id)! };
        this.addMessage(params.channel_id!, { text: params.initial_comment ?? '', buttons: [], file });
        return success();
      }
      default:
        return refusal('unknown_method');
    }
  }
}

/**
 * A reply stays in its thread unless it was also broadcast to the channel.
 */
const isInChannel = ({ thread_ts, subtype }: Message) => !thread_ts || subtype === 'thread_broadcast';

/**
 * Form values are strings. Previews are off only when both settings are "false".
 */
const unfurls = (params: Record<string, string>) => params.unfurl_links !== 'false' || params.unfurl_media !== 'false';

function contentOf(params: Record<string, string>): Omit<FakeBotMessage, 'id'> {
  const blocks = JSON.parse(params.blocks ?? '[]') as Block[];
  if (blocks.some(({ text }) => text && text.text.length > MAX_SECTION_LENGTH)) throw new Error('invalid_blocks');
  const buttons = blocks
    .flatMap(({ elements = [] }) => elements)
    .map(({ action_id, text }) => ({ id: action_id.replace('velto:', ''), label: text.text }));
  // What stands in blocks is shown in place of the text.
  const shown = blocks.flatMap(({ text }) => text?.text ?? []).join('\n') || params.text!;
  // "&amp;" is replaced last. Done first, it would turn "&amp;lt;" into "&lt;" and then "<",
  // though the sender meant the literal "&lt;".
  return { text: shown.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&'), buttons };
}
