import { setImmediate as nextTurn } from 'node:timers/promises';
import type { MessageEnvelope } from '@velto/shared/protocol/envelope';
import { WebSocket } from 'ws';
import { serializeInPieces, type WireText } from '../codec.ts';

/** By socket, while a long message is on its way there: that message and those behind it. */
const queues = new WeakMap<WebSocket, WireText[]>();

/**
 * A long message goes out in fragments, between which the other clients are served. What is sent on a socket that is
 * closing is lost without a word: the close tells.
 */
export function sendText(ws: WebSocket, text: WireText): void {
  const queue = queues.get(ws);
  if (queue) queue.push(text);
  else if (typeof text !== 'string') void sendQueue(ws, [text]);
  else if (ws.readyState === WebSocket.OPEN) ws.send(text);
}

export const sendEnvelope = (ws: WebSocket, envelope: MessageEnvelope): void =>
  sendText(ws, serializeInPieces(envelope));

async function sendQueue(ws: WebSocket, queue: WireText[]): Promise<void> {
  queues.set(ws, queue);
  for (let message = queue.shift(); message !== undefined; message = queue.shift()) {
    if (typeof message === 'string') {
      if (ws.readyState === WebSocket.OPEN) ws.send(message);
      continue;
    }
    const pieces = message[Symbol.iterator]();
    // The last one says so itself: an empty one behind it can't be compressed.
    for (let piece = pieces.next(), next; !piece.done && ws.readyState === WebSocket.OPEN; piece = next) {
      const { value } = piece;
      next = pieces.next();
      const fin = Boolean(next.done);
      // As fast as the line takes them, or a slow one would gather the whole message in memory.
      await new Promise<unknown>((sent) => ws.send(value, { fin }, sent));
      await nextTurn();
    }
  }
  queues.delete(ws);
}
