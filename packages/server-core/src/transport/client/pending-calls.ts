import type { MessageEnvelope } from '@velto/shared/protocol/envelope';
import { fromWireError } from '../wire-error.ts';

interface PendingCall {
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: ReturnType<typeof setTimeout> | undefined;
  deadline: number;
  isBulky: boolean;
  fillsLine: boolean;
  /** Gives the call its whole time anew. */
  restart(): void;
  isHeldUp?: boolean;
}

/** The calls of a client that wait for their responses. */
export class PendingCalls {
  readonly #calls = new Map<string, PendingCall>();

  /**
   * Waits for the response to `id`; `limit` null waits as long as the connection lasts. A bulky call fills the line,
   * unless it travels in pieces.
   */
  wait(
    id: string,
    channel: string,
    limit: number | null,
    isBulky = false,
    fillsLine: boolean = isBulky,
  ): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const expire = () => {
        // Told as failed now, a change would be made all the same once the line is free.
        call.isHeldUp = !call.isBulky && this.#hasBulkyCall();
        if (!call.isHeldUp) this.fail(id, new Error(`Request timeout: ${channel} (${limit}ms)`));
      };
      const restart = () => {
        call.isHeldUp = false;
        call.timer = limit === null ? undefined : setTimeout(expire, limit);
        call.deadline = Date.now() + (limit ?? Infinity);
      };
      const call: PendingCall = { resolve, reject, restart, isBulky, fillsLine, timer: undefined, deadline: 0 };
      this.#calls.set(id, call);
      restart();
    });
  }

  /** When the last of the waiting calls runs out, those that leave the line free at `othersEnd` at the latest. */
  latestDeadline(othersEnd = Infinity): number {
    let latest = 0;
    for (const { deadline, fillsLine } of this.#calls.values()) {
      latest = Math.max(latest, fillsLine ? deadline : Math.min(deadline, othersEnd));
    }
    return latest;
  }

  /** A response to a call that ended already is ignored. */
  settle({ id, error, result }: MessageEnvelope): void {
    if (error) this.fail(id, fromWireError(error));
    else this.#take(id)?.resolve(result);
  }

  fail(id: string, error: Error): void {
    this.#take(id)?.reject(error);
  }

  failAll(message: string): void {
    for (const id of this.#calls.keys()) this.fail(id, new Error(message));
  }

  #hasBulkyCall(): boolean {
    return [...this.#calls.values()].some((call) => call.isBulky);
  }

  #take(id: string): PendingCall | undefined {
    const call = this.#calls.get(id);
    clearTimeout(call?.timer);
    this.#calls.delete(id);
    if (call?.isBulky) for (const other of this.#calls.values()) if (other.isHeldUp) other.restart();
    return call;
  }
}
