import { MAX_MESSAGE_BYTES } from '@velto/shared/protocol/limits';
import type { SocketMessage } from './client/socket.ts';
import type { WireText } from './codec.ts';

/** A page that pauses this often still answers its user at once. */
const STRETCH_MS = 8;

/**
 * The way of long requests to a server on this machine. Encoded at once, a file would hold up the page, and a socket
 * takes bytes several times faster than a text. Requests of one row keep their order. Serves one connection.
 */
export class StepLane {
  readonly #sendNow: (message: SocketMessage) => boolean;
  readonly #rows = new Map<string, Promise<void>>();

  constructor(sendNow: (message: SocketMessage) => boolean) {
    this.#sendNow = sendNow;
  }

  /** Settles when the socket has the message. Nothing for a short one that waits for no other: send it at once. */
  send(text: WireText, row: string): Promise<void> | undefined {
    const earlier = this.#rows.get(row);
    if (!earlier && typeof text === 'string') return undefined;
    const sending = this.#sendAfter(earlier, text);
    this.#rows.set(row, sending);
    const end = () => {
      if (this.#rows.get(row) === sending) this.#rows.delete(row);
    };
    sending.then(end, end);
    return sending;
  }

  async #sendAfter(earlier: Promise<void> | undefined, text: WireText): Promise<void> {
    await earlier?.catch(() => {});
    const message = typeof text === 'string' ? text : await encodeInSteps(text);
    if (!this.#sendNow(message)) throw new Error('Connection lost');
  }
}

async function encodeInSteps(pieces: Iterable<string>): Promise<Uint8Array<ArrayBuffer>> {
  const encoder = new TextEncoder();
  const pause = createPauses();
  const parts: Uint8Array[] = [];
  let length = 0;
  for (const piece of pieces) {
    const part = encoder.encode(piece);
    parts.push(part);
    length += part.length;
    if (length > MAX_MESSAGE_BYTES) throw new Error('This is too large to be sent at once');
    await pause();
  }
  const message = new Uint8Array(length);
  let end = 0;
  for (const part of parts) {
    message.set(part, end);
    end += part.length;
    await pause();
  }
  return message;
}

function createPauses(): () => Promise<void> | undefined {
  let pauseAt = performance.now() + STRETCH_MS;
  const pause = async () => {
    await nextTurn();
    pauseAt = performance.now() + STRETCH_MS;
  };
  return () => (performance.now() > pauseAt ? pause() : undefined);
}

/** Timers of a page that is out of sight can take a second each. */
async function nextTurn(): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  const { promise, resolve } = Promise.withResolvers<void>();
  port1.addEventListener('message', () => resolve());
  port1.start();
  port2.postMessage(null);
  await promise;
  port1.close();
}
