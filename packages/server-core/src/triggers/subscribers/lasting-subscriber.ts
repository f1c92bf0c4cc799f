import { Subscriber } from './subscriber.ts';

const BASE_DELAY_MS = 1000;
const MAX_DELAY_MS = 300_000;
const STABLE_AFTER_MS = 60_000;

/** Doubles with each failure, and is spread so that many subscribers don't come back in step. */
function backoffDelay(failures: number, random = Math.random()): number {
  const delay = Math.min(BASE_DELAY_MS * 2 ** failures, MAX_DELAY_MS);
  return Math.max(BASE_DELAY_MS, Math.round(delay + delay * 0.2 * (2 * random - 1)));
}

/** A subscriber whose connection stays open. */
export abstract class LastingSubscriber extends Subscriber {
  #stableTimer?: NodeJS.Timeout;

  /** A service that accepts and hangs up at once must not be called every second, so only one that holds counts. */
  protected markConnected(): void {
    this.setState('connected');
    this.#stableTimer = setTimeout(() => (this.attempt = 0), STABLE_AFTER_MS).unref();
  }

  protected nextDelay(): number {
    clearTimeout(this.#stableTimer);
    return backoffDelay(this.attempt);
  }

  override destroy(): void {
    clearTimeout(this.#stableTimer);
    super.destroy();
  }
}
