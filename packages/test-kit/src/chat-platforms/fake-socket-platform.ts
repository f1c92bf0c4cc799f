/*
 * Runs an HTTP server and a WebSocket server on one loopback port and leaves the platform's own
 * protocol to subclasses, through `answer` and `greet`. Each HTTP request becomes a web `Request`,
 * and the `Response` from `answer` is copied back. Events leave through `push`, which sends to the
 * socket last given to `listenOn` or queues the frame until the next one. The bot's messages sit
 * in one map from message to chat. `listen` must have finished before `endpoint` or `socketUrl` is
 * of use.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { WebSocketServer, type WebSocket } from 'ws';
import type { FakeBotMessage } from './fake-chat-platform.ts';

/** What the fakes share of platforms that push events over a socket. */
export abstract class FakeSocketPlatform {
  endpoint = '';
  /** From now on the bot's credentials are refused. */
  isRevoked = false;
  /** So many of the bot's next messages meet a rate limit. */
  rateLimited = 0;
  protected readonly files = new Map<string, string>();
  readonly #server = createServer((request, response) => {
    this.#serve(request, response).catch((error: unknown) => response.writeHead(400).end(String(error)));
  });
  readonly #sockets = new WebSocketServer({ server: this.#server });
  readonly #chatOfMessage = new Map<FakeBotMessage, string>();
  readonly #waiting: (string | Buffer)[] = [];
  #listener?: WebSocket;
  #lastId = 0;

  protected abstract answer(request: Request, path: string): Promise<Response>;
  /** Calls `listenOn` once the bot may be sent events. */
  protected abstract greet(socket: WebSocket): void;
  abstract chatOf(person: number): string;

  async listen(): Promise<this> {
    // An emitter throws an `error` event that nobody listens to, so without the empty handler a
    // broken connection could end the test process.
    this.#sockets.on('connection', (socket) => this.greet(socket.on('error', () => {})));
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    this.endpoint = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
    return this;
  }

  get openSockets(): number {
    return this.#sockets.clients.size;
  }

  received(person: number): FakeBotMessage[] {
    return [...this.#chatOfMessage].filter(([, chat]) => chat === this.chatOf(person)).map(([message]) => message);
  }

  cutSockets(): void {
    for (const socket of this.#sockets.clients) socket.terminate();
  }

  /** Lets go of what waits for the bot, as platforms do after a while. */
  forget(): void {
    this.#waiting.length = 0;
  }

  async close(): Promise<void> {
    const closed = once(this.#server.close(), 'close');
    // The server's `close` event waits for open connections, and `closeAllConnections` leaves out
    // sockets upgraded to WebSocket, so these are cut separately.
    this.cutSockets();
    this.#server.closeAllConnections();
    await closed;
  }

  protected get socketUrl(): string {
    return this.endpoint.replace('http', 'ws');
  }

  /** A time in milliseconds, and never the same. */
  protected nextId(): string {
    // Grows even when the clock stands still or goes back: three calls at 1000 give 1000, 1002 and
    // 1004.
    this.#lastId = Math.max(Date.now(), this.#lastId + 2);
    return String(this.#lastId);
  }

  protected listenOn(socket: WebSocket): void {
    this.#listener = socket;
    // `splice(0)` empties the queue as it hands it over, so a waiting frame goes out once, in the
    // order it was pushed.
    for (const frame of this.#waiting.splice(0)) socket.send(frame);
  }

  protected push(frame: string | Buffer): void {
    const socket = this.#listener;
    if (socket && socket.readyState === socket.OPEN) socket.send(frame);
    else this.#waiting.push(frame);
  }

  protected store(content: string): string {
    const id = this.nextId();
    this.files.set(id, content);
    return id;
  }

  protected meetsRateLimit(): boolean {
    // With 2 set, two calls return true and leave 0; the third stops at the first comparison, so
    // the count doesn't fall below zero.
    return this.rateLimited > 0 && this.rateLimited-- > 0;
  }

  protected addMessage(chat: string, content: Omit<FakeBotMessage, 'id'>): FakeBotMessage {
    const message = { id: this.nextId(), ...content };
    this.#chatOfMessage.set(message, chat);
    return message;
  }

  protected findMessage(id: string | undefined): FakeBotMessage | undefined {
    return [...this.#chatOfMessage.keys()].find((message) => message.id === id);
  }

  protected chatOfMessage({ id }: FakeBotMessage): string {
    // Looks the message up by id first, because the map knows only its own objects as keys and the
    // caller may hold a copy. The id must belong to a message added before.
    return this.#chatOfMessage.get(this.findMessage(id)!)!;
  }

  async #serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const url = new URL(incoming.url!, this.endpoint);
    // `Request` refuses a body on a GET, even an empty one.
    const body = incoming.method === 'GET' ? undefined : new Uint8Array(await buffer(incoming));
    const request = new Request(url, { method: incoming.method, headers: incoming.headers as never, body });
    const response = await this.answer(request, decodeURIComponent(url.pathname));
    outgoing.writeHead(response.status, Object.fromEntries(response.headers)).end(await response.bytes());
  }
}
