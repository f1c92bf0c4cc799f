import type { Socket } from 'node:net';
import { HEARTBEAT_MAX_MISSED } from '@velto/shared/protocol/envelope';
import { WebSocket } from 'ws';

/**
 * Tells a dead connection from a slow one. Any byte is a sign of life, not only a pong: on a slow line that waits
 * behind a large message for as long as the message takes.
 */
export class Heartbeat {
  readonly #ws: WebSocket;
  readonly #socket: Socket;
  #bytesRead = 0;
  #missed = 0;

  constructor(ws: WebSocket, socket: Socket) {
    this.#ws = ws;
    this.#socket = socket;
  }

  /** Pings, or cuts a connection that was silent for too many rounds. */
  beat(): void {
    if (this.#ws.readyState !== WebSocket.OPEN) return;
    const { bytesRead } = this.#socket;
    this.#missed = bytesRead > this.#bytesRead ? 0 : this.#missed + 1;
    this.#bytesRead = bytesRead;
    if (this.#missed >= HEARTBEAT_MAX_MISSED) this.#ws.terminate();
    else this.#ws.ping();
  }
}
