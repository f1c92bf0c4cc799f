/*
 * Plays Lark's open platform for a single app. The bot signs in over HTTP and receives both a
 * token and the address of the event channel, where what people do reaches it as binary frames.
 * Its messages come back over HTTP, and `#write` reduces texts, posts, cards and files to one
 * plain form for the test. Uploads have to come before the message that names their key. The
 * functions at the end write just as much protobuf as those frames need.
 */
import type { WebSocket } from 'ws';
import type { FakeBotMessage, FakeChatPlatform } from './fake-chat-platform.ts';
import { FakeSocketPlatform } from './fake-socket-platform.ts';

export const FAKE_LARK_CREDENTIALS = {
  appId: 'cli_0123456789abcdef',
  appSecret: 'fake-lark-secret',
  domain: 'lark' as const,
};

const TENANT_TOKEN = 't-fake';

/**
 * The first element of a card is its heading and has no `behaviors`; those after it are buttons
 * and must have them.
 */
interface CardElement {
  text: { content: string };
  behaviors?: [{ value: { buttonId: string } }];
}

interface Content {
  text?: string;
  en_us?: { content: { text: string }[][] };
  body?: { elements: [CardElement, ...CardElement[]] };
  file_key?: string;
  file_name?: string;
  image_key?: string;
}

/**
 * Failure is told by a `code` other than 0 in the body, so a refusal may well have status 200.
 */
const success = (fields: object = {}) => Response.json({ code: 0, msg: 'ok', ...fields });
const refusal = (code: number, msg: string, status = 200) => Response.json({ code, msg, data: {} }, { status });

export const startFakeLark = (): Promise<FakeLark> => new FakeLark().listen();

/** The open platform and its event channel on loopback, for the one app of `FAKE_LARK_CREDENTIALS`. */
class FakeLark extends FakeSocketPlatform implements FakeChatPlatform {
  refusesCards = false;

  chatOf = (person: number) => `oc_${person}`;

  say(person: number, text: string): void {
    // `content` is JSON inside the JSON of the event, so it has to be a string here.
    this.post(person, { message_type: 'text', content: JSON.stringify({ text }) });
  }

  /** A file has no caption here. */
  sendFile(person: number, name: string, content: string): void {
    const file = { file_key: this.store(content), file_name: name };
    this.post(person, { message_type: 'file', content: JSON.stringify(file) });
  }

  press(person: number, message: FakeBotMessage, buttonId: string): void {
    // `value` carries `buttonId` under the same name that `#write` reads from a card's
    // `behaviors`.
    this.#emit('card.action.trigger', {
      context: { open_chat_id: this.chatOfMessage(message), open_message_id: message.id },
      operator: { open_id: `ou_${person}` },
      action: { tag: 'button', value: { buttonId, messageId: message.id } },
    });
  }

  /** A message with any fields. */
  post(person: number, fields: object): void {
    const id = this.nextId();
    const place = { chat_id: this.chatOf(person), chat_type: 'p2p' };
    const message = { message_id: id, create_time: id, ...place, ...fields };
    this.#emit('im.message.receive_v1', { sender: { sender_id: { open_id: `ou_${person}` } }, message });
  }

  protected greet(socket: WebSocket): void {
    // The client misses frames that arrive together with the handshake; by its first ping it reads.
    socket.once('message', () => this.listenOn(socket));
    // This listener was added second, so at the first message the socket already listens when the
    // reply goes out.
    socket.on('message', () => socket.send(encodeFrame(0, { type: 'ping' }, '')));
  }

  protected async answer(request: Request, path: string): Promise<Response> {
    // Both ways to sign in come before the token check, as the caller has no token until one is
    // answered.
    if (/\/(endpoint|internal)$/.test(path)) return this.#signIn((await request.json()) as Record<string, string>);
    if (request.headers.get('authorization') !== `Bearer ${TENANT_TOKEN}`) return refusal(99991663, 'no token', 400);
    if (path.endsWith('/bot/v3/info')) return success({ bot: { app_name: 'fake_bot' } });

    // "/open-apis/im/v1/messages/5/resources/abc" gives "messages", "5" and the file key "abc";
    // the word between them is skipped.
    const [kind, messageId, , fileKey] = path.split('/').slice(4);
    if (fileKey) return new Response(this.files.get(fileKey));
    if (kind !== 'messages') {
      // The form field also names the key in the answer: "image" gives `image_key`, "file" gives
      // `file_key`.
      const field = kind === 'images' ? 'image' : 'file';
      const upload = (await request.formData()).get(field);
      return success({ data: { [`${field}_key`]: this.store(await new Response(upload).text()) } });
    }
    // With a message id in the path this is an edit, and `receive_id` isn't used.
    const { receive_id, content } = (await request.json()) as { receive_id: string; content: string };
    return this.#write(receive_id, messageId, JSON.parse(content) as Content);
  }

  #signIn(body: Record<string, string>): Response {
    // The two sign-in requests spell the secret differently, and both get the same answer, each
    // taking from it what it needs.
    const isKnown = !this.isRevoked && (body.app_secret ?? body.AppSecret) === FAKE_LARK_CREDENTIALS.appSecret;
    if (!isKnown) return refusal(10014, 'app secret invalid');
    const ClientConfig = { PingInterval: 120, ReconnectCount: -1, ReconnectInterval: 1, ReconnectNonce: 0 };
    const data = { URL: `${this.socketUrl}/?device_id=1&service_id=1`, ClientConfig };
    // Kept for longer, a token of one fake would also do for the next.
    return success({ tenant_access_token: TENANT_TOKEN, expire: 0, data });
  }

  #write(chat: string, messageId: string | undefined, content: Content): Response {
    // A refused card never reaches `meetsRateLimit`, and neither does an edit.
    if (content.body && this.refusesCards) return refusal(230099, 'Failed to create card content', 400);
    if (!messageId && this.meetsRateLimit()) return refusal(230020, 'frequency limit', 400);
    const message = messageId ? this.findMessage(messageId) : this.addMessage(chat, { text: '', buttons: [] });
    if (!message) return refusal(230011, 'The message was withdrawn', 400);

    // Without a card both parts are empty, so an edit to plain text also takes the buttons away.
    const [heading, ...buttons] = content.body?.elements ?? [];
    // Pieces of a row are joined directly and rows by line breaks: "a", "b" in one row and "c" in
    // the next read "ab", then "c".
    const rows = content.en_us?.content.map((row) => row.map(({ text }) => text).join(''));
    message.text = content.text ?? rows?.join('\n') ?? heading?.text.content ?? '';
    message.buttons = buttons.map(({ text, behaviors }) => ({ id: behaviors![0].value.buttonId, label: text.content }));
    const key = content.file_key ?? content.image_key;
    if (key) message.file = { name: content.file_name ?? 'image', content: this.files.get(key)! };
    return success({ data: { message_id: message.id, create_time: message.id } });
  }

  #emit(type: string, event: object): void {
    const id = this.nextId();
    const payload = JSON.stringify({ schema: '2.0', header: { event_id: id, event_type: type }, event });
    this.push(encodeFrame(1, { type: 'event', message_id: id, sum: '1', seq: '0' }, payload));
  }
}

/**
 * Seven bits a byte, lowest first, with the top bit set while more follow: 300 becomes 172, 2.
 * Meant for whole numbers from 0 that fit in 32 bits.
 */
const varint = (value: number): number[] => (value < 128 ? [value] : [(value & 127) | 128, ...varint(value >>> 7)]);
/**
 * The tag takes a single byte, which is enough for fields up to 15.
 */
const numberField = (field: number, value: number) => Buffer.from([field << 3, ...varint(value)]);

/**
 * Wire type 2, so field 8 has the tag 66. The length is taken after encoding, because it counts
 * bytes.
 */
function bytesField(field: number, value: string | Buffer): Buffer {
  const bytes = Buffer.from(value);
  return Buffer.concat([Buffer.from([(field << 3) | 2, ...varint(bytes.length)]), bytes]);
}

/** The event channel speaks protobuf. Method 0 is a control frame, 1 carries data. */
function encodeFrame(method: 0 | 1, headers: Record<string, string>, payload: string): Buffer {
  // Fields 1 to 4 in order; only the fourth, the method, differs between frames.
  const numbers = [0, 0, 1, method].map((value, index) => numberField(index + 1, value));
  const pairs = Object.entries(headers).map(([key, value]) =>
    Buffer.concat([bytesField(1, key), bytesField(2, value)]),
  );
  // Each header is a small message of its own, repeated under field 5; the payload is field 8.
  return Buffer.concat([...numbers, ...pairs.map((pair) => bytesField(5, pair)), bytesField(8, payload)]);
}
