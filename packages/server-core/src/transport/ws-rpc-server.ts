import type { IncomingMessage, RequestListener } from 'node:http';
import {
  CLOSE_CODES,
  HEARTBEAT_INTERVAL_MS,
  PIECE_CHANNEL,
  PROTOCOL_VERSION,
  type MessageEnvelope,
} from '@velto/shared/protocol/envelope';
import { CodedError } from '@velto/shared/protocol/errors';
import { rowOfAnswer, rowOfEvent } from '@velto/shared/protocol/limits';
import { createLogger } from '@velto/shared/utils/debug';
import type { WebSocket } from 'ws';
import type { AdmissionOptions } from './server/admission.ts';
import { ClientCalls } from './server/client-calls.ts';
import {
  clientInfo,
  isReached,
  isSameIdentity,
  newClient,
  type ClientConnection,
  type ConnectedClientInfo,
} from './server/client-connection.ts';
import { ClientRegistry } from './server/client-registry.ts';
import { deserializeEnvelope, eventSerializer, serializeEnvelope, serializeInPieces } from './codec.ts';
import { FileLane } from './file-lane.ts';
import { closeSocket, guardConnection } from './server/connection-gate.ts';
import type { Replay } from './server/event-log.ts';
import { GuessBrake } from './server/guess-brake.ts';
import { Heartbeat } from './server/heartbeat.ts';
import { RequestDispatcher } from './server/request-dispatcher.ts';
import { sendEnvelope, sendText } from './server/sending.ts';
import { listenForSockets, type SocketListener, type TlsOptions } from './server/socket-listener.ts';
import type { HandlerFn, PushTarget, RpcServer } from './types.ts';
import { toWireError } from './wire-error.ts';

export interface WsRpcServerOptions extends AdmissionOptions {
  host?: string;
  /** 0 lets the system pick a free one. */
  port?: number;
  /** Written into every event and every call on a client. */
  serverId?: string;
  serverVersion?: string;
  tls?: TlsOptions;
  /**
   * Also listens on a free port of 127.0.0.1, without TLS: this machine's own windows connect there, whatever
   * address and certificate the server shows to others, and even when it can't listen there. See `localPort`.
   * Who connects elsewhere, or to a server without this, is no window of this machine whatever number it gives.
   */
  localListener?: boolean;
  /** Most clients at once; 0 or less is no limit. */
  maxClients?: number;
  onClientConnected?: (client: ConnectedClientInfo) => void;
  onClientDisconnected?: (clientId: string) => void;
  /** Somebody at this address tries one token after the other. */
  onGuessing?: (address: string) => void;
  httpHandler?: RequestListener;
}

const log = createLogger('ws-rpc-server');

/** The one RPC server of a process. */
export class WsRpcServer implements RpcServer {
  readonly #options: WsRpcServerOptions;
  readonly #serverId: string;
  readonly #dispatcher = new RequestDispatcher();
  readonly #clients = new ClientRegistry();
  readonly #clientOfSocket = new WeakMap<WebSocket, ClientConnection>();
  readonly #heartbeats = new WeakMap<WebSocket, Heartbeat>();
  readonly #guesses: GuessBrake;
  readonly #calls: ClientCalls;
  readonly #listeners: SocketListener[] = [];
  #sharedListenerError: Error | undefined;
  #heartbeat: NodeJS.Timeout | undefined;
  #closed = false;

  constructor(options: WsRpcServerOptions = {}) {
    this.#options = options;
    this.#guesses = new GuessBrake(options.onGuessing);
    this.#serverId = options.serverId ?? 'local';
    this.#calls = new ClientCalls(this.#serverId);
    this.#dispatcher.register(PIECE_CHANNEL, ({ clientId }, ...piece) => this.#takePiece(clientId, ...piece));
  }

  get port(): number {
    return this.#listeners[0]?.port ?? 0;
  }

  /** Where this machine's own clients connect, without TLS. */
  get localPort(): number {
    return this.#listeners.at(-1)?.port ?? 0;
  }

  get protocol(): 'ws' | 'wss' {
    return this.#options.tls && this.#listeners.length > 0 && !this.#sharedListenerError ? 'wss' : 'ws';
  }

  /** Why other machines can't connect, although a `localListener` serves this one. */
  get sharedListenerError(): Error | undefined {
    return this.#sharedListenerError;
  }

  async listen(): Promise<void> {
    const { host = '127.0.0.1', port = 0, tls, httpHandler, localListener } = this.#options;
    const accept = (ws: WebSocket, request: IncomingMessage) => this.#accept(ws, request);
    // Other machines number their windows as this one does; theirs must not be taken for ours.
    const acceptForeign = (ws: WebSocket, request: IncomingMessage) => this.#accept(ws, request, true);
    const address = { host, port, tls, httpHandler, isCompressed: true };
    if (localListener && (tls || host !== '127.0.0.1')) {
      const shared = await listenForSockets(address, acceptForeign).catch((error: Error) => {
        this.#sharedListenerError = error;
      });
      if (shared) this.#listeners.push(shared);
      this.#listeners.push(await listenForSockets({ host: '127.0.0.1', port: 0 }, accept));
    } else {
      const options = { ...address, isCompressed: !localListener };
      this.#listeners.push(await listenForSockets(options, localListener ? accept : acceptForeign));
    }
    this.#heartbeat = setInterval(() => this.#beat(), HEARTBEAT_INTERVAL_MS);
  }

  /** Cuts every client and completes when the ports are free. A stopped server does not listen again. */
  async close(): Promise<void> {
    this.#closed = true;
    clearInterval(this.#heartbeat);
    this.#calls.rejectAll('Server shutting down');
    for (const client of this.#clients.clear()) client.ws.terminate();
    await Promise.all(this.#listeners.map((listener) => listener.close()));
  }

  handle(channel: string, handler: HandlerFn): void {
    this.#dispatcher.register(channel, handler);
  }

  push(channel: string, target: PushTarget, ...args: unknown[]): void {
    const live = [...this.#clients.live()].filter((client) => isReached(client, target));
    const retained = [...this.#clients.retained()].filter((client) => isReached(client, target));
    if (live.length + retained.length === 0) return;
    try {
      if (UNKEPT_CHANNELS.has(channel)) {
        const text = serializeEnvelope({
          id: crypto.randomUUID(),
          type: 'event',
          channel,
          args,
          serverId: this.#serverId,
        });
        for (const client of live) sendText(client.ws, text);
        return;
      }
      const now = Date.now();
      const encode = eventSerializer(channel, args, this.#serverId);
      for (const client of live) {
        client.heldEvents.pass(rowOfEvent(channel, args), () =>
          sendText(client.ws, client.events.add(encode, Date.now())),
        );
      }
      for (const client of retained) client.events.add(encode, now);
    } catch (error) {
      log.error('Event cannot be sent', { channel, error: String(error) });
    }
  }

  async invokeClient(clientId: string, channel: string, ...args: unknown[]): Promise<unknown> {
    const client = this.#clients.findLive(clientId);
    if (!client) throw new CodedError('CLIENT_DISCONNECTED', `Client not connected: ${clientId}`);
    if (!client.capabilities.has(channel)) {
      throw new CodedError('CAPABILITY_UNAVAILABLE', `Client lacks capability: ${channel}`);
    }
    return this.#calls.call(client, channel, args);
  }

  hasClientCapability(clientId: string, capability: string): boolean {
    return this.#clients.findLive(clientId)?.capabilities.has(capability) ?? false;
  }

  findClientsWithCapability(capability: string, options: { workspaceId?: string } = {}): string[] {
    return [...this.#clients.live()]
      .filter(
        (client) =>
          client.capabilities.has(capability) &&
          (options.workspaceId === undefined || client.workspaceId === options.workspaceId),
      )
      .map((client) => client.id);
  }

  getConnectedClientCount(): number {
    return this.#clients.liveCount;
  }

  updateClientWorkspace(clientId: string, workspaceId: string): void {
    const client = this.#clients.findLive(clientId);
    if (client) client.workspaceId = workspaceId;
  }

  #accept(ws: WebSocket, request: IncomingMessage, isForeign = false): void {
    // The close that follows every error does the work.
    ws.on('error', () => {});
    if (this.#isFull()) {
      closeSocket(ws, CLOSE_CODES.atCapacity);
      return;
    }
    this.#heartbeats.set(ws, new Heartbeat(ws, request.socket));
    guardConnection(ws, request, this.#options, this.#guesses, {
      join: (joined, { webContentsId, ...handshake }) =>
        this.#join(joined, isForeign ? handshake : { ...handshake, webContentsId }),
      receive: (joined, envelope) => this.#receive(joined, envelope),
    });
  }

  #isFull(): boolean {
    const { maxClients = 50 } = this.#options;
    const isFull = maxClients > 0 && this.#clients.liveCount >= maxClients;
    if (isFull) log.warn('Connection rejected: at capacity', { limit: maxClients, clients: this.#clients.liveCount });
    return isFull;
  }

  /** Runs without a pause, so that no event comes between the acknowledgement, the replay and the live events. */
  #join(ws: WebSocket, handshake: MessageEnvelope): void {
    const resumed = this.#findResumable(handshake);
    if (!resumed && this.#isFull()) {
      closeSocket(ws, CLOSE_CODES.atCapacity);
      return;
    }
    const client = resumed ?? newClient(ws, handshake);
    client.ws = ws;
    client.fileLane = this.#openFileLane(client);
    const replay = resumed && client.events.replayAfter(handshake.lastSeq!, Date.now());
    sendEnvelope(ws, {
      id: handshake.id,
      type: 'handshake_ack',
      protocolVersion: PROTOCOL_VERSION,
      serverVersion: this.#options.serverVersion || undefined,
      clientId: client.id,
      registeredChannels: this.#dispatcher.channelsFor(client),
      reconnected: replay ? true : undefined,
      stale: replay && !replay.possible ? true : undefined,
    });
    if (replay?.possible) for (const text of replay.events) sendText(ws, text);
    logJoined(client, handshake.lastSeq, replay);
    this.#clients.add(client);
    this.#clientOfSocket.set(ws, client);
    ws.on('close', () => this.#lose(client, ws));
    tell(() => this.#options.onClientConnected?.(clientInfo(client)));
  }

  #findResumable(handshake: MessageEnvelope): ClientConnection | undefined {
    const { reconnectClientId: id, lastSeq } = handshake;
    if (typeof id !== 'string' || !id || typeof lastSeq !== 'number') return undefined;
    const known = this.#clients.findRetained(id) ?? this.#clients.findLive(id);
    if (!known) return undefined;
    if (!isSameIdentity(known, handshake)) {
      log.warn('Reconnect identity mismatch', { clientId: id });
      return undefined;
    }
    // After a sleep or a change of network the client is back before this end noticed that the old line is dead.
    if (this.#clients.findLive(id)) {
      const { ws } = known;
      this.#lose(known, ws);
      ws.terminate();
    }
    return known;
  }

  #openFileLane(client: ClientConnection): FileLane {
    const { ws } = client;
    return new FileLane(
      (...piece) => this.#calls.call(client, PIECE_CHANNEL, piece),
      () => ws.terminate(),
    );
  }

  #takePiece(clientId: string, piece?: unknown, row?: unknown): void {
    const client = this.#clients.findLive(clientId);
    const text = client?.fileLane?.receive(piece, row);
    if (client && text !== undefined) this.#receive(client.ws, deserializeEnvelope(text));
  }

  #lose(client: ClientConnection, ws: WebSocket): void {
    if (client.ws !== ws) return;
    log.info('Client disconnected', { clientId: client.id });
    client.fileLane = undefined;
    // Retained before anyone hears of it: an event pushed from the callback belongs to the replay.
    if (!this.#closed) this.#clients.retain(client);
    this.#calls.rejectFor(client.id);
    tell(() => this.#options.onClientDisconnected?.(client.id));
  }

  #receive(ws: WebSocket, envelope: MessageEnvelope): void {
    const client = this.#clientOfSocket.get(ws);
    if (!client || client.ws !== ws || this.#clients.findLive(client.id) !== client) {
      closeSocket(ws, CLOSE_CODES.unknownClient);
    } else if (envelope.type === 'request') {
      void this.#serve(client, envelope);
    } else if (envelope.type === 'response') {
      this.#calls.settle(client, envelope);
    } else if (envelope.type === 'sequence_ack') {
      client.events.acknowledge(envelope.lastSeq);
    }
  }

  async #serve(client: ClientConnection, request: MessageEnvelope): Promise<void> {
    const { id: clientId, workspaceId, webContentsId } = client;
    const response = await this.#dispatcher.answer({ clientId, workspaceId, webContentsId }, request);
    try {
      const text = serializeInPieces(response);
      const row = rowOfAnswer(request.channel, request.args);
      const arrival = row && client.capabilities.has(PIECE_CHANNEL) && client.fileLane?.send(text, row);
      if (arrival) client.heldEvents.holdFor(row, arrival);
      else sendText(client.ws, text);
    } catch (error) {
      // A result that is no JSON, or too large for one text, must not leave the caller waiting.
      sendEnvelope(client.ws, { ...response, result: undefined, error: toWireError(error) });
    }
  }

  #beat(): void {
    for (const { ws } of this.#clients.live()) this.#heartbeats.get(ws)?.beat();
  }
}

/** A host's mistake in its own callback must not cost the other clients their server. */
function tell(callback: () => void): void {
  try {
    callback();
  } catch (error) {
    log.error('A connection callback failed', error);
  }
}

/** A terminal's flood would crowd all else out of the replay. Its view asks for a snapshot after a reconnect. */
const UNKEPT_CHANNELS: ReadonlySet<string> = new Set(['terminal:data']);

function logJoined({ id: clientId, ...client }: ClientConnection, lastSeq: unknown, replay: Replay | undefined): void {
  if (!replay) {
    const { webContentsId, workspaceId } = client;
    log.info('Client connected', { clientId, webContentsId, workspaceId });
  } else if (replay.possible) {
    log.info('Client reconnected with replay', { clientId, replayed: replay.events.length, lastSeq });
  } else {
    const { lastSentSeq } = client.events;
    log.info('Client reconnected as stale', { clientId, lastSeq, oldestSeq: replay.oldestSeq, lastSentSeq });
  }
}
