import { serverOf } from '../../utils/network/server-of.ts';

const WINDOW_MS = 60_000;

/** Keeps a burst of events from flooding one service. */
export class EndpointRateLimiter {
  readonly #maxPerMinute: number;
  #recent: { origin: string; time: number }[] = [];

  constructor(maxPerMinute = 30) {
    this.#maxPerMinute = maxPerMinute;
  }

  /** Counts the request when it is allowed. */
  allow(url: string, now = Date.now()): boolean {
    const origin = serverOf(url);
    this.#recent = this.#recent.filter(({ time }) => Math.abs(now - time) < WINDOW_MS);
    if (this.#recent.filter((request) => request.origin === origin).length >= this.#maxPerMinute) return false;
    this.#recent.push({ origin, time: now });
    return true;
  }
}
