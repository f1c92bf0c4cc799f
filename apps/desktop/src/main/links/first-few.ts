const FREE = 3;
const WINDOW_MS = 10 * 60_000;

/** Lets through the first few of what comes unasked, and then only what the user agrees to. */
export class FirstFew {
  #times: number[] = [];
  #refusedAt = -Infinity;
  #isAsking = false;

  async allows(ask: () => Promise<boolean>, now = Date.now()): Promise<boolean> {
    this.#times = this.#times.filter((time) => now - time < WINDOW_MS);
    if (this.#times.length < FREE) {
      this.#times.push(now);
      return true;
    }
    // A question for each would be as bad as the flood.
    if (this.#isAsking || now - this.#refusedAt < WINDOW_MS) return false;
    this.#isAsking = true;
    const agrees = await ask().finally(() => (this.#isAsking = false));
    if (agrees) this.#times = [now];
    else this.#refusedAt = now;
    return agrees;
  }
}
