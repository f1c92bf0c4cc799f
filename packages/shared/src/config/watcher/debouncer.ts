import { debug } from '../../utils/debug.ts';

export const DEBOUNCE_MS = 100;

/** Runs a key's work once, when the key has been quiet for a while. */
export class Debouncer {
  readonly #timers = new Map<string, NodeJS.Timeout>();

  schedule(key: string, work: () => void, delay = DEBOUNCE_MS): void {
    clearTimeout(this.#timers.get(key));
    const run = () => {
      this.#timers.delete(key);
      try {
        work();
      } catch (error) {
        // No file that someone edits may end the process.
        debug(`[ConfigWatcher] Error handling a change of ${key}:`, error);
      }
    };
    this.#timers.set(key, setTimeout(run, delay));
  }

  dispose(): void {
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
  }
}
