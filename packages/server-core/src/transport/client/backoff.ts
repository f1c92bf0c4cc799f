type Timer = ReturnType<typeof setTimeout> | undefined;

const FIRST_RETRY_MS = 1_000;
/** A connection that lives this long ends the series of attempts that led to it. */
const RESET_MS = 10_000;

/** When to try again: each time later, until a connection has lasted. */
export class Backoff {
  /** How many waits led to the present attempt. */
  attempt = 0;
  readonly #maxDelay: number;
  #retryTimer: Timer;
  #resetTimer: Timer;

  constructor(maxDelay = 30_000) {
    this.#maxDelay = maxDelay;
  }

  get isWaiting(): boolean {
    return this.#retryTimer !== undefined;
  }

  /** Answers how long it waits. */
  retryLater(retry: () => void): number {
    const delay = Math.min(FIRST_RETRY_MS * 2 ** this.attempt, this.#maxDelay);
    this.attempt += 1;
    this.#retryTimer = setTimeout(() => {
      this.#retryTimer = undefined;
      retry();
    }, delay);
    return delay;
  }

  connected(): void {
    this.stop();
    this.#resetTimer = setTimeout(() => (this.attempt = 0), RESET_MS);
  }

  stop(): void {
    clearTimeout(this.#retryTimer);
    clearTimeout(this.#resetTimer);
    this.#retryTimer = undefined;
  }
}
