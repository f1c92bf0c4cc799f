import { RECONNECTED_CHANNEL, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { TransportConnectionState, WorkspaceSwitchResult } from '@velto/shared/protocol/connection';
import {
  HEARTBEAT_INTERVAL_MS,
  PIECE_CHANNEL,
  REQUEST_TIMEOUT_MS,
  SEQUENCE_ACK_INTERVAL_MS,
  SHUTTING_DOWN_CHANNEL,
  type MessageEnvelope,
} from '@velto/shared/protocol/envelope';
import { CodedError } from '@velto/shared/protocol/errors';
import {
  BULKY_LIMIT_MS,
  channelLimit,
  isBulky,
  leavesLineFree,
  MAX_MESSAGE_BYTES,
  rowOfRequest,
} from '@velto/shared/protocol/limits';
import { Connection, modeOf, type ConnectionOptions } from './client/connection.ts';
import { callEach, ChannelListeners } from './client/listeners.ts';
import { PendingCalls } from './client/pending-calls.ts';
import { deserializeEnvelope, isLongerThan, serializeEnvelope, serializeInPieces } from './codec.ts';
import { FileLane } from './file-lane.ts';
import type { RpcClient } from './types.ts';
import { toWireError } from './wire-error.ts';

export interface WsRpcClientOptions extends ConnectionOptions {
  /** For calls whose channel has no limit of its own. */
  requestTimeout?: number;
}

/** Servers ping more often than this, but a browser does not show its pages the pings. */
const SILENCE_MS = HEARTBEAT_INTERVAL_MS;
const PROBE_ANSWER_MS = 10_000;
/** As long as the largest answer may take. Calls that wait longer, or without a limit, must not hide a dead line. */
const LONGEST_PROBE_MS = 10 * 60_000;

type AnyEventListener = (channel: string, ...args: unknown[]) => void;

/** The client end of the RPC, in windows and in other processes alike. A call is never sent twice. */
export class WsRpcClient implements RpcClient {
  readonly #connection: Connection;
  readonly #requestTimeout: number;
  readonly #declared: ReadonlySet<string>;
  readonly #calls = new PendingCalls();
  readonly #listeners = new ChannelListeners();
  readonly #anyEventListeners = new Set<AnyEventListener>();
  readonly #capabilities = new Map<string, (...args: unknown[]) => unknown>();
  #serverVersion: string | null = null;
  #serverChannels: ReadonlySet<string> | undefined;
  #fileLane: FileLane | undefined;
  #tickTimer: ReturnType<typeof setInterval> | undefined;
  #lastHeardAt = 0;
  #probedAt = 0;
  #probeDeadline = 0;

  constructor(url: string, { requestTimeout = REQUEST_TIMEOUT_MS, ...options }: WsRpcClientOptions = {}) {
    this.#requestTimeout = requestTimeout;
    const clientCapabilities = [...(options.clientCapabilities ?? [])];
    // What this machine's server answers comes at once.
    if ((options.mode ?? modeOf(url)) === 'remote') clientCapabilities.push(PIECE_CHANNEL);
    this.#declared = new Set(clientCapabilities);
    this.handleCapability(PIECE_CHANNEL, (piece, row) => this.#takePiece(piece, row));
    this.#connection = new Connection(
      url,
      { ...options, clientCapabilities },
      {
        accepted: (acknowledgement) => this.#accepted(acknowledgement),
        reconnected: (isStale) => this.emitReconnected(isStale),
        received: (envelope) => this.#received(envelope),
        lost: () => this.#lost('Connection lost'),
      },
    );
  }

  get isConnected(): boolean {
    return this.#connection.isConnected;
  }

  connect(): void {
    this.#connection.connect();
  }

  /** Drops the connection, if there is one, and connects again at once as the same client. */
  reconnectNow(): void {
    this.#connection.reconnectNow();
  }

  /** Ends the client for good; what waits for it fails. */
  destroy(): void {
    this.#lost('Client destroyed');
    this.#anyEventListeners.clear();
    this.#connection.destroy();
  }

  ensureConnected(channel: string): Promise<void> {
    return this.#connection.ensureConnected(channel);
  }

  getServerVersion(): string | null {
    return this.#serverVersion;
  }

  getConnectionState(): TransportConnectionState {
    return this.#connection.state.get();
  }

  /** Calls back at once with the current state, then on every change. */
  onConnectionStateChanged(callback: (state: TransportConnectionState) => void): () => void {
    return this.#connection.state.subscribe(callback);
  }

  /** True while the server's channels are not known. */
  isChannelAvailable(channel: string): boolean {
    return this.#serverChannels?.has(channel) ?? true;
  }

  on(channel: string, callback: (...args: unknown[]) => void): () => void {
    return this.#listeners.add(channel, callback);
  }

  onAnyEvent(callback: AnyEventListener): () => void {
    this.#anyEventListeners.add(callback);
    return () => this.#anyEventListeners.delete(callback);
  }

  handleCapability(channel: string, handler: (...args: unknown[]) => unknown): void {
    this.#capabilities.set(channel, handler);
  }

  /** Tells the listeners that the connection is back; `isStale` when events may have been lost. */
  emitReconnected(isStale: boolean): void {
    this.#listeners.emit(RECONNECTED_CHANNEL, [isStale]);
  }

  async invoke(channel: string, ...args: unknown[]): Promise<unknown> {
    // Without a pause where it can be sent at once: a page would draw first, and what it asked for waits meanwhile.
    if (!this.isConnected) await this.#connection.ensureConnected(channel);
    const id = crypto.randomUUID();
    const request: MessageEnvelope = { id, type: 'request', channel, args };
    const row = this.#fileLane && rowOfRequest(channel);
    const text = row ? serializeInPieces(request, MAX_MESSAGE_BYTES) : serializeEnvelope(request);
    const length = typeof text === 'string' ? text.length : Infinity;
    // So large a message would end the connection, and every other call with it.
    if (typeof text === 'string' && isLongerThan(MAX_MESSAGE_BYTES, text)) {
      throw new Error('This is too large to be sent at once');
    }
    const isLarge = isBulky(channel, length);
    const limit = channelLimit(channel, isLarge ? BULKY_LIMIT_MS : this.#requestTimeout);
    const fillsLine = isLarge && !leavesLineFree(channel, args, length);
    const answer = this.#calls.wait(id, channel, limit, isLarge, fillsLine);
    const departure = row && this.#fileLane?.send(text, row);
    if (departure) departure.catch((error: Error) => this.#calls.fail(id, error));
    else if (!this.#connection.send(text as string)) {
      this.#calls.fail(id, new Error(`Not connected (channel: ${channel})`));
    }
    const result = await answer;
    if (channel === RPC_CHANNELS.window.SWITCH_WORKSPACE) this.#followWorkspace(result);
    return result;
  }

  /** The server has moved this client; a later handshake that names the old workspace would not resume it. */
  #followWorkspace(result: unknown): void {
    const workspaceId = (result as Partial<WorkspaceSwitchResult> | null | undefined)?.workspaceId;
    if (typeof workspaceId === 'string') this.#connection.workspaceId = workspaceId;
  }

  #accepted({ serverVersion, registeredChannels }: MessageEnvelope): void {
    this.#serverVersion = serverVersion ?? null;
    this.#serverChannels = Array.isArray(registeredChannels) ? new Set(registeredChannels) : undefined;
    this.#fileLane = this.#openFileLane();
    this.#lastHeardAt = Date.now();
    clearInterval(this.#tickTimer);
    this.#tickTimer = setInterval(() => {
      this.#acknowledge();
      this.#checkLine();
    }, SEQUENCE_ACK_INTERVAL_MS);
  }

  #openFileLane(): FileLane | undefined {
    // Also on this machine: a browser's page stands still for as long as its socket takes over a large message.
    if (!this.#serverChannels?.has(PIECE_CHANNEL)) return undefined;
    const lane: FileLane = new FileLane(
      (...piece) => this.invoke(PIECE_CHANNEL, ...piece),
      () => this.#fileLane === lane && this.#connection.connect(),
    );
    return lane;
  }

  #takePiece(piece: unknown, row: unknown): void {
    const text = this.#fileLane?.receive(piece, row);
    if (text !== undefined) this.#received(deserializeEnvelope(text));
  }

  #lost(message: string): void {
    this.#fileLane = undefined;
    clearInterval(this.#tickTimer);
    this.#calls.failAll(message);
  }

  /** Lets the server forget what has arrived here, and shows life while its pings wait behind a large answer. */
  #acknowledge(): void {
    const lastSeq = this.#connection.lastSeenSeq;
    if (lastSeq > 0 || this.#probedAt > this.#lastHeardAt) {
      this.#connection.send(serializeEnvelope({ id: crypto.randomUUID(), type: 'sequence_ack', lastSeq }));
    }
  }

  /**
   * After a sleep or a change of network the line can be dead without any sign for many minutes. Every server answers
   * a request without a channel, so silence after one means that nobody is there. But the probe queues behind the
   * calls before it, and a page can't see a large message move: it gets as long as those calls may fill the line.
   */
  #checkLine(): void {
    const now = Date.now();
    if (now - this.#lastHeardAt < SILENCE_MS) return;
    if (this.#probedAt <= this.#lastHeardAt) {
      this.#probedAt = now;
      // Where files and histories come in pieces, each piece shows life.
      const othersEnd = this.#fileLane && this.#declared.has(PIECE_CHANNEL) ? now + REQUEST_TIMEOUT_MS : undefined;
      const callsEnd = Math.min(this.#calls.latestDeadline(othersEnd), now + LONGEST_PROBE_MS);
      this.#probeDeadline = Math.max(now + PROBE_ANSWER_MS, callsEnd);
      this.#connection.send(serializeEnvelope({ id: crypto.randomUUID(), type: 'request', channel: '', args: [] }));
    } else if (now >= this.#probeDeadline) {
      this.#connection.connect();
    }
  }

  #received(envelope: MessageEnvelope): void {
    this.#lastHeardAt = Date.now();
    if (envelope.type === 'response') this.#calls.settle(envelope);
    else if (envelope.type === 'event') this.#deliver(envelope);
    else if (envelope.type === 'request' && envelope.channel) void this.#serve(envelope);
  }

  #deliver({ channel, args, seq }: MessageEnvelope): void {
    if (typeof seq === 'number') {
      const last = this.#connection.lastSeenSeq;
      if (last > 0 && seq > last + 1) console.warn(`[WsRpc] Sequence gap: expected ${last + 1}, got ${seq}`);
      this.#connection.lastSeenSeq = seq;
    }
    if (!channel) return;
    if (channel === SHUTTING_DOWN_CHANNEL) this.#connection.serverStops();
    const values = Array.isArray(args) ? args : [];
    this.#listeners.emit(channel, values);
    callEach(this.#anyEventListeners, [channel, ...values]);
  }

  /** Answers a call of the server, which may ask for nothing but what this client declared. */
  async #serve({ id, channel = '', args }: MessageEnvelope): Promise<void> {
    const answer: MessageEnvelope = { id, type: 'response', channel };
    try {
      const handler = this.#declared.has(channel) ? this.#capabilities.get(channel) : undefined;
      if (!handler) throw new CodedError('CHANNEL_NOT_FOUND', `No handler for: ${channel}`);
      const result = await handler(...(Array.isArray(args) ? args : []));
      this.#connection.send(serializeEnvelope({ ...answer, result }));
    } catch (error) {
      this.#connection.send(serializeEnvelope({ ...answer, error: toWireError(error) }));
    }
  }
}
