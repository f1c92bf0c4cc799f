import { MAX_MESSAGE_BYTES } from '@velto/shared/protocol/limits';
import { cutText } from '@velto/shared/utils/cut-text';
import type { WireText } from './codec.ts';

const PIECE = 2 ** 15;
/** How long a message that can't wait may wait for the pieces that are on their way. */
const QUEUE_MS = 500;

/** Settles when the other side has the piece. Without one it says that the message is complete. */
type SendPiece = (piece?: string) => Promise<unknown>;

/**
 * One end of the way that files take between two machines: in pieces and in their order, while all other messages pass
 * between the pieces. Only the answers of the other side tell how much is on its way, since sockets, proxies and the
 * system take megabytes at once. Serves one connection.
 */
export class FileLane {
  readonly #sendPiece: SendPiece;
  #sending: Promise<void> | undefined;
  #received = '';

  /** `fail` must end the connection: what was received in part would be taken for the beginning of the next message. */
  constructor(sendPiece: SendPiece, fail: () => void) {
    this.#sendPiece = (piece) =>
      sendPiece(piece).catch((error: unknown) => {
        fail();
        throw error;
      });
  }

  /** Settles when the other side has taken the message. Nothing for a short one that needs no pieces: send it whole. */
  send(text: WireText): Promise<void> | undefined {
    if (!this.#sending && typeof text === 'string' && text.length <= 2 * PIECE) return undefined;
    const sending = Promise.resolve(this.#sending).then(() => sendInPieces(text, this.#sendPiece));
    this.#sending = sending;
    const end = () => {
      if (this.#sending === sending) this.#sending = undefined;
    };
    // After a failure it stays, and nothing behind it is sent on the connection that ends.
    sending.then(end, () => {});
    return sending;
  }

  /** Gives the whole message when it is complete. */
  receive(piece: unknown): string | undefined {
    const received = this.#received;
    this.#received = '';
    if (typeof piece !== 'string') return received;
    if (received.length + piece.length > MAX_MESSAGE_BYTES) throw new Error('This is too large to be sent at once');
    this.#received = received + piece;
    return undefined;
  }
}

/** As many pieces are on their way as the line carries, and a short queue, so that it never rests. */
async function sendInPieces(text: WireText, sendPiece: SendPiece): Promise<void> {
  let room = 2;
  let fastest = Infinity;
  const send = async (piece: string, count: number) => {
    const start = performance.now();
    await sendPiece(piece);
    const took = performance.now() - start;
    fastest = Math.min(fastest, took);
    room = Math.max(2, Math.round((count * (fastest + QUEUE_MS)) / Math.max(took, 1)));
  };
  const underway: Promise<void>[] = [];
  for (const piece of typeof text === 'string' ? cutText(text, PIECE) : text) {
    const sent = send(piece, underway.length + 1);
    // Several may fail together, and only the first is waited for.
    sent.catch(() => {});
    underway.push(sent);
    while (underway.length >= room) await underway.shift();
  }
  await Promise.all([...underway, sendPiece()]);
}
