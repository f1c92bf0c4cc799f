/** Holds requests back until the engine has started; the first outcome stays. */
export class InitGate {
  readonly #outcome = Promise.withResolvers<void>();

  constructor() {
    // Nobody may be waiting when the start fails, and an unhandled rejection would end the process.
    this.#outcome.promise.catch(() => {});
  }

  wait(): Promise<void> {
    return this.#outcome.promise;
  }

  markReady(): void {
    this.#outcome.resolve();
  }

  markFailed(error: unknown): void {
    this.#outcome.reject(error);
  }
}
