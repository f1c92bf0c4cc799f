/*
 * Holds a WebSocket open for a trigger and hands on its messages as frames. connect looks for a
 * proxy, opens the socket and waits in #listen until it has closed, then reports the reason; the
 * base class does the retrying. A regular ping finds out a peer that has gone silent, and ending
 * the socket there leads through the same close event as any other end.
 */
import { getUsedProxies } from '@velto/shared/config/proxy';
import { chooseProxy } from '@velto/shared/utils/network/proxy-choice';
import { WebSocket } from 'ws';
import { messageOf } from '@velto/shared/utils/message-of';
import { type EngineText, say } from '@velto/shared/i18n/say';
import { sessionLogger } from '../../sessions/runtime-hooks.ts';
import { MAX_EXTERNAL_BODY_BYTES } from '../delivery.ts';
import { LastingSubscriber } from './lasting-subscriber.ts';

const HEARTBEAT_MS = 30_000;
/**
 * Must stay shorter than the interval: only the latest deadline is remembered, so an earlier one
 * that still ran could no longer be cleared by its pong.
 */
const HEARTBEAT_TIMEOUT_MS = 10_000;
const HANDSHAKE_TIMEOUT_MS = 30_000;
/** Up to here a message that is too large is only dropped; beyond, it ends the connection. */
const MAX_MESSAGE_BYTES = 16 * MAX_EXTERNAL_BODY_BYTES;

export class WsSubscriber extends LastingSubscriber {
  protected async connect(url: string, headers: Record<string, string>, signal: AbortSignal): Promise<void> {
    const agent = await proxyAgentFor(url);
    // destroy may have come during the wait for the agent, and a listener added to a signal that
    // is already aborted is never called.
    signal.throwIfAborted();
    let socket: WebSocket;
    try {
      const limits = { handshakeTimeout: HANDSHAKE_TIMEOUT_MS, maxPayload: MAX_MESSAGE_BYTES };
      socket = new WebSocket(url, { headers, agent, ...limits });
    } catch (error) {
      // The constructor throws at once for a url it can't use. The loop in the base class still
      // tries again later.
      return this.setState('error', messageOf(error));
    }
    const end = () => socket.terminate();
    signal.addEventListener('abort', end);
    const reason = await this.#listen(socket);
    // The signal outlives the socket, so without this it would gather one more listener with each
    // reconnection.
    signal.removeEventListener('abort', end);
    this.setState('reconnect_required', reason);
  }

  /** Answers why the socket closed. */
  #listen(socket: WebSocket): Promise<string | EngineText> {
    let problem: string | EngineText | undefined;
    socket.on('open', () => {
      this.markConnected();
      keepAlive(socket, () => {
        sessionLogger().info('A subscription stopped answering; reconnecting', this.trigger.id);
        problem = say('engine.trigger.silent');
        socket.terminate();
      });
    });
    // Not awaited, so the handling of two messages can overlap. One of 2 MiB is refused by the
    // delivery code, while the socket stays open.
    socket.on('message', (data: Buffer) => void this.handOn({ body: data.toString('utf8') }));
    // The first cause stays. Without a listener an "error" event would be thrown; with it, the
    // close that follows settles the promise.
    socket.on('error', (error) => (problem ??= error.message));
    return new Promise((resolve) => {
      socket.on('close', (code, reason) =>
        resolve(problem || reason.toString() || say('engine.trigger.closed', { code })),
      );
    });
  }
}

/** A connection that a router has forgotten looks open from both ends, while nothing arrives. */
function keepAlive(socket: WebSocket, onSilence: () => void): void {
  let deadline: NodeJS.Timeout | undefined;
  const heartbeat = setInterval(() => {
    deadline = setTimeout(onSilence, HEARTBEAT_TIMEOUT_MS);
    socket.ping();
  }, HEARTBEAT_MS);
  socket.on('pong', () => clearTimeout(deadline));
  socket.on('close', () => {
    clearInterval(heartbeat);
    clearTimeout(deadline);
  });
}

/** Sockets don't go the way of `fetch`, which follows the proxy settings by itself. */
async function proxyAgentFor(url: string) {
  const proxies = getUsedProxies();
  // The choice is made for an http address: "ws:" becomes "http:" and "wss:" becomes "https:".
  const proxy = proxies && chooseProxy(url.replace(/^ws/i, 'http'), proxies);
  if (!proxy) return undefined;
  const { HttpsProxyAgent } = await import('https-proxy-agent');
  return new HttpsProxyAgent(proxy);
}
