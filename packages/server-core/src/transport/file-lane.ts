import { MAX_MESSAGE_BYTES } from '@velto/shared/protocol/limits';
import { cutText } from '@velto/shared/utils/cut-text';
import type { WireText } from './codec.ts';

const PIECE = 2 ** 15;
/** How long a message that can't wait may wait for the pieces that are on their way. */
const QUEUE_MS = 500;

/** Settles when the other side has the piece. Without one it says that the message of its row is complete. */
type SendPiece = (piece: string | undefined, row: string) => Promise<unknown>;

interface Departure extends PromiseWithResolvers<void> {
  row: string;
  pieces: Iterator<string>;
}

/**
 * One end of the way that files take: in pieces, while all other messages pass between the pieces. Messages of one row
 * keep their order, and the rows take turns. Only the answers of the other side tell how much is on its way, since
 * sockets, proxies and the system take megabytes at once. Serves one connection.
 */
export class FileLane {
  readonly #sendPiece: SendPiece;
  readonly #rows = new Map<string, Promise<void>>();
  /** The first of each row. */
  readonly #departures = new Set<Departure>();
  #isSending = false;
  readonly #received = new Map<unknown, string>();

  /** `fail` must end the connection: what was received in part would be taken for the beginning of the next message. */
  constructor(sendPiece: SendPiece, fail: () => void) {
    this.#sendPiece = (piece, row) =>
      sendPiece(piece, row).catch((error: unknown) => {
        fail();
        throw error;
      });
  }

  /** Settles when the other side has taken the message. Nothing for a short one that needs no pieces: send it whole. */
  send(text: WireText, row: string): Promise<void> | undefined {
    const earlier = this.#rows.get(row);
    if (!earlier && typeof text === 'string' && text.length <= 2 * PIECE) return undefined;
    const sending = Promise.resolve(earlier).then(() => this.#depart(text, row));
    this.#rows.set(row, sending);
    const end = () => {
      if (this.#rows.get(row) === sending) this.#rows.delete(row);
    };
    // After a failure it stays, and nothing behind it is sent on the connection that ends.
    sending.then(end, () => {});
    return sending;
  }

  /** Gives the whole message when it is complete. */
  receive(piece: unknown, row: unknown): string | undefined {
    const received = this.#received.get(row) ?? '';
    this.#received.delete(row);
    if (typeof piece !== 'string') return received;
    // All rows together: whoever sends can name any number of them.
    const unfinished = this.#received.values().reduce((sum, { length }) => sum + length, received.length);
    if (unfinished + piece.length > MAX_MESSAGE_BYTES) throw new Error('This is too large to be sent at once');
    this.#received.set(row, received + piece);
    return undefined;
  }

  #depart(text: WireText, row: string): Promise<void> {
    const pieces = (typeof text === 'string' ? cutText(text, PIECE) : text)[Symbol.iterator]();
    const departure = { row, pieces, ...Promise.withResolvers<void>() };
    this.#departures.add(departure);
    if (!this.#isSending) void this.#sendAll();
    return departure.promise;
  }

  /** As much is on its way as the line carries, and a short queue, so that it never rests. */
  async #sendAll(): Promise<void> {
    this.#isSending = true;
    const underway: { length: number; arrival: Promise<void> }[] = [];
    let length = 0;
    let room = 2 * PIECE;
    let fastest = Infinity;
    const send = async (piece: string | undefined, row: string, withAhead: number) => {
      const start = performance.now();
      await this.#sendPiece(piece, row);
      const took = performance.now() - start;
      fastest = Math.min(fastest, took);
      room = Math.max(2 * PIECE, (withAhead * (fastest + QUEUE_MS)) / Math.max(took, 1));
    };
    try {
      while (this.#departures.size > 0) {
        for (const departure of this.#departures) {
          const { value, done } = departure.pieces.next();
          const piece = done ? undefined : value;
          length += piece?.length ?? 0;
          const arrival = send(piece, departure.row, length);
          // Several may fail together, and only the first is waited for.
          arrival.catch(() => {});
          underway.push({ length: piece?.length ?? 0, arrival });
          if (done) {
            this.#departures.delete(departure);
            departure.resolve(arrival);
          }
          while (length >= room) {
            const first = underway.shift()!;
            await first.arrival;
            length -= first.length;
          }
        }
      }
    } catch (error) {
      for (const { reject } of this.#departures) reject(error);
      this.#departures.clear();
    }
    this.#isSending = false;
  }
}
