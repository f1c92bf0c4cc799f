import type { TransportCloseInfo, TransportMode } from '@velto/shared/protocol/connection';
import { isLoopbackHost } from '@velto/shared/utils/network/loopback';
import { PROTOCOL_VERSION, type MessageEnvelope } from '@velto/shared/protocol/envelope';
import { deserializeEnvelope, serializeEnvelope } from '../codec.ts';
import { Backoff } from './backoff.ts';
import { ConnectionError, classifyErrorKindFromCloseCode } from './connection-errors.ts';
import {
  abandonSocket,
  closeQuietly,
  listenToSocket,
  trySendText,
  type ClientSocket,
  type SocketHandlers,
} from './socket.ts';
import { StatePublisher } from './state-publisher.ts';

export interface ConnectionOptions {
  workspaceId?: string;
  webContentsId?: number;
  token?: string;
  /** The capability channels this client serves; registering a handler alone declares nothing. */
  clientCapabilities?: readonly string[];
  maxReconnectDelay?: number;
  autoReconnect?: boolean;
  /** From the start of an attempt to the server's acceptance. */
  connectTimeout?: number;
  mode?: TransportMode;
  /** The platform's WebSocket unless given. */
  openSocket?: (url: string) => ClientSocket;
}

interface ConnectionOwner {
  /** The server accepted the handshake; told before the state says "connected". */
  accepted(acknowledgement: MessageEnvelope): void;
  /**
   * This client was connected before. The events that the server replays come after this; `isStale` when some that it
   * missed may be lost.
   */
  reconnected(isStale: boolean): void;
  /** Any other message. */
  received(envelope: MessageEnvelope): void;
  /** An accepted connection is gone, and with it every call that waited on it. */
  lost(): void;
}

/**
 * One client's way to its server: connects, introduces itself, notices and names failures, tries again with a growing
 * delay, and each time asks for the identity it had, so that the server replays what was missed.
 */
export class Connection {
  readonly state: StatePublisher;
  /** Sent in every handshake; follows the window when it switches. */
  workspaceId: string | undefined;
  /** The number of the last event received under the current identity. */
  lastSeenSeq = 0;

  readonly #url: string;
  readonly #options: ConnectionOptions;
  readonly #owner: ConnectionOwner;

  #socket: ClientSocket | undefined;
  #connected = false;
  #clientId: string | undefined;
  /** The identity to resume, until the server has answered a handshake that names it. */
  #resume: { clientId: string; lastSeq: number } | undefined;
  #handshakeResumes = false;
  #ready: PromiseWithResolvers<void> | undefined;
  #connectError: ConnectionError | undefined;
  #reconnectAtClose = false;
  #destroyed = false;
  readonly #backoff: Backoff;
  #connectTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(url: string, options: ConnectionOptions, owner: ConnectionOwner) {
    this.#url = url;
    this.#options = options;
    this.#owner = owner;
    this.workspaceId = options.workspaceId;
    this.#backoff = new Backoff(options.maxReconnectDelay);
    this.state = new StatePublisher(url, options.mode ?? modeOf(url));
  }

  get isConnected(): boolean {
    return this.#connected;
  }

  /** Best effort: false when the text was not handed to an open socket. */
  send(text: string): boolean {
    return trySendText(this.#socket, text);
  }

  /** Completes once calls can be sent; starts an attempt when nothing else will. */
  async ensureConnected(channel: string): Promise<void> {
    if (this.#destroyed) throw new Error(`Client destroyed (channel: ${channel})`);
    if (this.#connected) return;
    let ready = this.#ready;
    if (!ready) {
      if (this.#backoff.isWaiting) throw this.#connectError ?? notConnected(channel);
      // An attempt can fail before `connect` returns.
      ready = this.#ready = newWaiter();
      this.connect();
    }
    await ready.promise;
    if (!this.#connected) throw notConnected(channel);
  }

  /** Starts an attempt and returns at once. Whoever waits for an attempt in progress waits for the new one. */
  connect(): void {
    if (this.#destroyed) return;
    this.#stopTimers();
    this.#leaveSocket();
    this.#connectError = undefined;
    this.#ready ??= newWaiter();
    this.state.publish({
      status: this.#backoff.attempt > 0 || this.#resume ? 'reconnecting' : 'connecting',
      attempt: this.#backoff.attempt,
      nextRetryInMs: undefined,
      lastError: undefined,
    });
    // A listener of the state may have ended this client or started another attempt.
    if (this.#destroyed || this.#socket) return;
    const limit = this.#options.connectTimeout ?? 10_000;
    this.#connectTimer = setTimeout(() => this.#giveUp(limit), limit);
    this.#openSocket();
  }

  /** Drops the connection, if there is one, and connects again at once as the same client. */
  reconnectNow(): void {
    if (this.#destroyed) return;
    this.#rememberIdentity();
    this.#backoff.stop();
    this.#connectError = undefined;
    this.#reconnectAtClose = true;
    if (this.#socket && closeQuietly(this.#socket)) return;
    this.#reconnectAtClose = false;
    this.state.publish({ status: 'reconnecting', attempt: this.#backoff.attempt, nextRetryInMs: undefined });
    this.connect();
  }

  /** The server said that it stops. It may be back in a moment, so its close is followed by attempts like any other. */
  serverStops(): void {
    const error = new ConnectionError('Server is shutting down', 'SERVER_SHUTDOWN', 'server');
    this.state.publish({ status: 'disconnected', lastError: error.toState() });
  }

  destroy(): void {
    this.#destroyed = true;
    this.#stopTimers();
    this.#reconnectAtClose = false;
    this.#settleReady(new Error('Client destroyed'));
    this.#leaveSocket();
    this.#resume = undefined;
    const error = new ConnectionError('Client destroyed', 'CLIENT_DESTROYED', 'unknown');
    this.state.publish({ status: 'disconnected', nextRetryInMs: undefined, lastError: error.toState() });
  }

  #openSocket(): void {
    const { openSocket = (url: string): ClientSocket => new WebSocket(url) } = this.#options;
    try {
      const socket = openSocket(this.#url);
      this.#socket = socket;
      listenToSocket(socket, {
        opened: () => this.#introduce(),
        received: (text) => this.#receive(text),
        closed: (event) => this.#closed(closeInfoOf(event)),
        failed: (event) => this.#socketFailed(event.message),
      });
    } catch (error) {
      // An address that can never be opened.
      this.#socketFailed((error as Error).message);
      this.#closed({});
    }
  }

  #introduce(): void {
    const { webContentsId, token, clientCapabilities = [] } = this.#options;
    this.#handshakeResumes = this.#resume !== undefined;
    this.send(
      serializeEnvelope({
        id: crypto.randomUUID(),
        type: 'handshake',
        protocolVersion: PROTOCOL_VERSION,
        workspaceId: this.workspaceId,
        webContentsId,
        token,
        clientCapabilities: clientCapabilities.length > 0 ? [...clientCapabilities] : undefined,
        reconnectClientId: this.#resume?.clientId,
        lastSeq: this.#resume?.lastSeq,
      }),
    );
  }

  #receive(text: string): void {
    let envelope: MessageEnvelope;
    try {
      envelope = deserializeEnvelope(text);
    } catch {
      return;
    }
    if (envelope.type === 'handshake_ack') this.#accepted(envelope);
    else if (envelope.type === 'error') this.#refused(envelope);
    else this.#owner.received(envelope);
  }

  #accepted(acknowledgement: MessageEnvelope): void {
    const isResumed = acknowledgement.reconnected === true;
    if (!isResumed) this.lastSeenSeq = 0;
    this.#resume = undefined;
    this.#clientId = acknowledgement.clientId;
    this.#connected = true;
    this.#connectError = undefined;
    this.#stopTimers();
    this.#backoff.connected();
    this.#owner.accepted(acknowledgement);
    this.state.publish({
      status: 'connected',
      attempt: 0,
      nextRetryInMs: undefined,
      lastError: undefined,
      lastClose: undefined,
    });
    // A listener of the state may have ended this client or left this connection.
    if (!this.#connected) return;
    this.#settleReady();
    if (this.#handshakeResumes) this.#owner.reconnected(!isResumed || acknowledgement.stale === true);
  }

  #refused({ error }: MessageEnvelope): void {
    if (error?.message) this.#fail(new ConnectionError(error.message, error.code));
  }

  #giveUp(limit: number): void {
    const socket = this.#socket;
    this.#fail(new ConnectionError(`Connection timeout after ${limit}ms`, 'HANDSHAKE_TIMEOUT'));
    if (socket) closeQuietly(socket);
  }

  /** The attempt failed; the close of its socket, which follows, decides about the next one. */
  #fail(error: ConnectionError): void {
    this.#connectError = error;
    this.state.publish({ status: 'failed', attempt: this.#backoff.attempt, lastError: error.toState() });
    this.#settleReady(error);
  }

  #socketFailed(detail: string | undefined): void {
    // After the acceptance the close tells, and an error that is known already says more.
    if (this.#connected || this.#connectError) return;
    // Closing a socket that is still opening counts as an error too.
    if (this.#reconnectAtClose) return;
    const message = detail ? `WebSocket error: ${detail}` : 'WebSocket error during connection setup';
    this.#connectError = new ConnectionError(message, 'WS_ERROR');
    this.state.publish({ status: 'failed', attempt: this.#backoff.attempt, lastError: this.#connectError.toState() });
  }

  #closed(lastClose: TransportCloseInfo): void {
    const wasConnected = this.#connected;
    const reconnects = this.#reconnectAtClose;
    this.#rememberIdentity();
    this.#reconnectAtClose = false;
    this.#connected = false;
    this.#clientId = undefined;
    this.#socket = undefined;
    this.#stopTimers();
    this.#connectError ??= errorOfClose(lastClose);
    if (wasConnected) {
      this.#owner.lost();
      this.state.publish({ status: 'disconnected', attempt: this.#backoff.attempt, lastClose });
    } else {
      const error = this.#connectError ?? new ConnectionError('Connection lost before handshake');
      this.#settleReady(error);
      this.state.publish({ status: 'failed', attempt: this.#backoff.attempt, lastError: error.toState(), lastClose });
    }
    if (reconnects) this.connect();
    else this.#retryLater();
  }

  #retryLater(): void {
    // A socket is there already when a listener of the state started an attempt.
    if (this.#destroyed || this.#options.autoReconnect === false || this.#socket) return;
    const nextRetryInMs = this.#backoff.retryLater(() => this.connect());
    this.state.publish({ status: 'reconnecting', attempt: this.#backoff.attempt, nextRetryInMs });
  }

  #rememberIdentity(): void {
    if (this.#clientId) this.#resume = { clientId: this.#clientId, lastSeq: this.lastSeenSeq };
  }

  #leaveSocket(): void {
    const wasConnected = this.#connected;
    this.#rememberIdentity();
    this.#connected = false;
    this.#clientId = undefined;
    if (this.#socket) abandonSocket(this.#socket);
    this.#socket = undefined;
    if (wasConnected) this.#owner.lost();
  }

  #settleReady(error?: Error): void {
    const ready = this.#ready;
    this.#ready = undefined;
    if (error) ready?.reject(error);
    else ready?.resolve();
  }

  #stopTimers(): void {
    this.#backoff.stop();
    clearTimeout(this.#connectTimer);
  }
}

function newWaiter(): PromiseWithResolvers<void> {
  const waiter = Promise.withResolvers<void>();
  // Nobody has to wait for an attempt; its failure is in the published state.
  waiter.promise.catch(() => {});
  return waiter;
}

function notConnected(channel: string): Error {
  return new Error(`Not connected (channel: ${channel})`);
}

export function modeOf(url: string): TransportMode {
  return isLoopbackHost(URL.parse(url)?.hostname) ? 'local' : 'remote';
}

function closeInfoOf({ code, reason, wasClean }: Parameters<SocketHandlers['closed']>[0]): TransportCloseInfo {
  return {
    ...(Number.isFinite(code) && { code }),
    ...(reason && { reason }),
    ...(wasClean !== undefined && { wasClean }),
  };
}

function errorOfClose({ code, reason }: TransportCloseInfo): ConnectionError | undefined {
  const kind = classifyErrorKindFromCloseCode(code);
  if (kind === 'unknown') return undefined;
  return new ConnectionError(reason ?? `Connection closed (${code})`, `WS_CLOSE_${code}`, kind);
}
