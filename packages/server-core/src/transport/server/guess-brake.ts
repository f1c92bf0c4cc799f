import { isIPv6 } from 'node:net';

/** People mistype, and a window with an old token tries again by itself. */
const FREE_FAILURES = 10;
const STEP_MS = 500;
const LONGEST_MS = 30_000;
const FORGET_MS = 10 * 60_000;
const MAX_ADDRESSES = 10_000;

interface Failures {
  count: number;
  /** When the last of its refusals is sent. */
  answeredAt: number;
}

/** One network may give a machine any number of addresses that differ at their end. */
const networkOf = (address: string): string =>
  isIPv6(address) && !address.startsWith('::') ? address.split(':', 4).join(':') : address;

/**
 * Slows down who guesses tokens. Only refusals wait, one behind the other: whoever has the right token passes at once,
 * since several people can share one address.
 */
export class GuessBrake {
  readonly #failures = new Map<string, Failures>();
  readonly #onGuessing: (address: string) => void;

  /** `onGuessing` hears once of each address that begins to be slowed down. */
  constructor(onGuessing: (address: string) => void = () => {}) {
    this.#onGuessing = onGuessing;
  }

  /** How long the refusal has to wait. */
  fail(address = '', now = Date.now()): number {
    const network = networkOf(address);
    const known = this.#failures.get(network);
    const { count, answeredAt } = known && now - known.answeredAt < FORGET_MS ? known : { count: 0, answeredAt: now };
    const isSlowed = count >= FREE_FAILURES;
    const next = isSlowed ? Math.min(Math.max(answeredAt, now) + STEP_MS, now + LONGEST_MS) : now;
    // Put last, so that the first is the one to forget.
    this.#failures.delete(network);
    this.#failures.set(network, { count: count + 1, answeredAt: next });
    if (this.#failures.size > MAX_ADDRESSES) this.#failures.delete(this.#failures.keys().next().value!);
    if (count === FREE_FAILURES) this.#onGuessing(address);
    return next - now;
  }
}
