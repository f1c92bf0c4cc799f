/*
 * Plays Discord's REST API and its gateway for a single bot. What a person does becomes a numbered
 * event for the bot's socket, and messages also go into a history that the bot can ask for what it
 * missed. The bot's own posts and edits arrive over HTTP, and `#write` turns them into the
 * messages that a test looks at. A socket gets events only after it has identified itself or
 * resumed, and the switches for revoked access, missing intent and refused edits decide what is
 * turned down.
 */
import type { WebSocket } from 'ws';
import type { FakeBotMessage, FakeChatPlatform } from './fake-chat-platform.ts';
import { FakeSocketPlatform } from './fake-socket-platform.ts';

export const FAKE_DISCORD_TOKEN = 'fake-bot.fake.discord-token';

const BOT = { id: '4711', username: 'fake_bot', discriminator: '0', bot: true };
const OP = { dispatch: 0, heartbeat: 1, identify: 2, resume: 6, hello: 10, heartbeatAck: 11 };
const DIRECT_CHANNEL = 1;
const MAX_TEXT_LENGTH = 2000;
const SUPPRESS_EMBEDS = 4;
/** Discord's ids begin with a time, counted from here. */
const EPOCH = 1_420_070_400_000n;
const MAX_CUSTOM_ID_LENGTH = 100;

interface MessageBody {
  content?: string;
  flags?: number;
  components?: { components: { custom_id: string; label: string }[] }[];
  file?: FakeBotMessage['file'];
}

const userOf = (person: number) => ({ id: `${person}`, username: `person${person}`, discriminator: '0' });
const refusal = (status: number, message: string) => Response.json({ code: 0, message }, { status });

export const startFakeDiscord = (): Promise<FakeDiscord> => new FakeDiscord().listen();

/** The REST API and the gateway on loopback, for the one bot of `FAKE_DISCORD_TOKEN`. */
class FakeDiscord extends FakeSocketPlatform implements FakeChatPlatform {
  /**
   * When false, identifying and resuming both end with close code 4014.
   */
  hasContentIntent = true;
  /** For messages that are over an hour old. */
  refusesEdits = false;
  /**
   * Runs on across reconnects, so no two events of one fake share a number.
   */
  #sequence = 0;
  readonly #history: { id: string; channel_id: string }[] = [];

  chatOf = (person: number) => `9000${person}`;

  say(person: number, content: string): void {
    this.post(person, { content });
  }

  sendFile(person: number, filename: string, content: string, caption: string): void {
    const id = this.store(content);
    // The size is in bytes, not characters: "é" counts as 2.
    const file = { id, filename, size: Buffer.byteLength(content), url: `${this.endpoint}/files/${id}` };
    this.post(person, { content: caption, attachments: [file] });
  }

  /**
   * The id goes back with its length in front, so "stop" becomes "4:stop". `#write` strips such a
   * prefix, which is why a test can pass the ids it finds in `message.buttons`.
   */
  press(person: number, message: FakeBotMessage, buttonId: string): void {
    const chat = this.chatOfMessage(message);
    const interaction = {
      id: this.nextId(),
      type: 3,
      token: 'interaction',
      user: userOf(person),
      channel: { id: chat, type: DIRECT_CHANNEL },
      message: { id: message.id, channel_id: chat, author: BOT },
      data: { component_type: 2, custom_id: `${buttonId.length}:${buttonId}` },
      entitlements: [],
      authorizing_integration_owners: {},
    };
    this.push(this.#dispatch('INTERACTION_CREATE', interaction));
  }

  /** A message with any fields. */
  post(person: number, fields: object): void {
    const place = { channel_id: this.chatOf(person), channel_type: DIRECT_CHANNEL };
    // `fields` comes last, so a test can replace the id, the author or the chat as well.
    const message = { id: this.nextId(), type: 0, author: userOf(person), attachments: [], ...place, ...fields };
    // Newest first; the `GET` branch of `answer` counts on this order.
    this.#history.unshift(message);
    this.push(this.#dispatch('MESSAGE_CREATE', message));
  }

  /**
   * Puts the milliseconds since `EPOCH` above 22 low bits: 1420070400001 gives 1 << 22, which is
   * 4194304. Later ids are thus larger numbers, as the `after` filter needs. The inherited id must
   * be a whole number, or `BigInt` throws.
   */
  protected override nextId(): string {
    return String((BigInt(super.nextId()) - EPOCH) << 22n);
  }

  protected greet(socket: WebSocket): void {
    socket.send(JSON.stringify({ op: OP.hello, d: { heartbeat_interval: 45_000 } }));
    socket.on('message', (data: Buffer) => {
      const { op } = JSON.parse(data.toString()) as { op: number };
      if (op === OP.heartbeat) socket.send(JSON.stringify({ op: OP.heartbeatAck }));
      if (op !== OP.identify && op !== OP.resume) return;
      // Both refusals come before `listenOn`, so a socket that is turned away is never given
      // events.
      if (this.isRevoked) return socket.close(4004);
      if (!this.hasContentIntent) return socket.close(4014);
      if (op === OP.identify) {
        // Only who takes up a session hears what it has missed.
        this.forget();
        const session = { session_id: 'session', resume_gateway_url: this.socketUrl };
        const ready = { user: BOT, guilds: [], application: { id: BOT.id, flags: 0 }, ...session };
        // READY goes out before the socket listens, so it precedes whatever `listenOn` sends.
        // RESUMED follows `listenOn`, as Discord ends a replay with it.
        socket.send(this.#dispatch('READY', ready));
      }
      this.listenOn(socket);
      if (op === OP.resume) socket.send(this.#dispatch('RESUMED', {}));
    });
  }

  protected async answer(request: Request, path: string): Promise<Response> {
    // "/api/v10/channels/90007/messages/5" gives "channels", "90007", "messages" and "5". The
    // prefix is optional because file addresses come without it.
    const [kind, id = '', action, messageId] = path.replace(/^(\/api\/v10)?\//, '').split('/');
    // Files and interaction replies are answered ahead of the token check, so they need no
    // authorization header.
    if (kind === 'files') return new Response(this.files.get(id));
    if (kind === 'interactions') return new Response(null, { status: 204 });
    const isKnown = !this.isRevoked && request.headers.get('authorization') === `Bot ${FAKE_DISCORD_TOKEN}`;
    if (!isKnown) return refusal(401, '401: Unauthorized');

    if (kind === 'users') return Response.json(BOT);
    if (kind === 'gateway') {
      const limit = { total: 1000, remaining: 1000, reset_after: 60_000, max_concurrency: 1 };
      return Response.json({ url: this.socketUrl, shards: 1, session_start_limit: limit });
    }
    if (!action) return Response.json({ id, type: DIRECT_CHANNEL, recipients: [] });
    if (action === 'typing') return new Response(null, { status: 204 });
    if (request.method === 'GET') {
      const asked = new URL(request.url).searchParams;
      // Ids are compared as `BigInt` because real ones exceed what a number holds exactly. A
      // request without `after` throws here.
      const after = BigInt(asked.get('after')!);
      const newer = this.#history.filter((message) => message.channel_id === id && BigInt(message.id) > after);
      // Takes the oldest of the newer messages, so that nothing is skipped between pages: with 9,
      // 8 and 7 found and a limit of 2 it returns 8 and 7, still newest first.
      return Response.json(newer.slice(-Number(asked.get('limit'))));
    }
    return this.#write(id, messageId, await readMessageBody(request));
  }

  #dispatch(event: string, data: object): string {
    return JSON.stringify({ op: OP.dispatch, t: event, s: ++this.#sequence, d: data });
  }

  #write(chat: string, messageId: string | undefined, { content, components, file, flags = 0 }: MessageBody): Response {
    const buttons = components?.flatMap((row) => row.components);
    const isTooLong = (content ?? '').length > MAX_TEXT_LENGTH;
    // The limit counts the whole `custom_id`, length prefix included. Text of exactly 2000
    // characters passes.
    if (isTooLong || buttons?.some(({ custom_id }) => custom_id.length > MAX_CUSTOM_ID_LENGTH)) {
      return refusal(400, 'Invalid Form Body');
    }
    // An edit never asks `meetsRateLimit`, and a body that is too long has already been refused,
    // so neither can use up a limit that the test has set.
    if (!messageId && this.meetsRateLimit()) {
      return Response.json({ retry_after: 0.1 }, { status: 429, headers: { 'retry-after': '0.1' } });
    }

    if (messageId && this.refusesEdits) {
      return Response.json({ code: 30046 }, { status: 429, headers: { 'retry-after': '1800' } });
    }

    const message = messageId ? this.findMessage(messageId) : this.addMessage(chat, { text: '', buttons: [], file });
    if (!message) return refusal(404, 'Unknown Message');
    // Missing content leaves text and previews alone. Empty content clears the text but keeps the
    // old preview mark.
    message.text = content ?? message.text;
    if (content) message.hasPreviews = (flags & SUPPRESS_EMBEDS) === 0;
    // An edit without `components` keeps the buttons; an empty list removes them.
    if (buttons)
      message.buttons = buttons.map(({ custom_id, label }) => ({ id: custom_id.replace(/^\d+:/, ''), label }));
    return Response.json({ id: message.id, type: 0, channel_id: chat, author: BOT, content: message.text });
  }
}

/**
 * A message with a file comes as a form: its JSON is in `payload_json`, and only the first upload
 * is read.
 */
async function readMessageBody(request: Request): Promise<MessageBody> {
  if (request.headers.get('content-type')?.includes('json')) return (await request.json()) as MessageBody;
  const form = await request.formData();
  const upload = form.get('files[0]') as File;
  return {
    ...JSON.parse(form.get('payload_json') as string),
    file: { name: upload.name, content: await upload.text() },
  };
}
