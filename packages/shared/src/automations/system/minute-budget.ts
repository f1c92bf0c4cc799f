const WINDOW_MS = 60_000;

interface Window {
  start: number;
  count: number;
  refused: number;
}

type BudgetAnswer = 'granted' | 'first-refusal' | 'refused';

/** Lets so many through for each key in a minute, counted from the first of them. */
export class MinuteBudget {
  readonly #windows = new Map<string, Window>();
  readonly #reportRefused: (key: string, refused: number) => void;

  /** `reportRefused` hears how many a window refused, when the next one of its key begins. */
  constructor(reportRefused: (key: string, refused: number) => void) {
    this.#reportRefused = reportRefused;
  }

  take(key: string, limit: number, now = Date.now()): BudgetAnswer {
    let window = this.#windows.get(key);
    // A clock that was set back must not keep a full window closed.
    if (!window || Math.abs(now - window.start) >= WINDOW_MS) {
      if (window?.refused) this.#reportRefused(key, window.refused);
      window = { start: now, count: 0, refused: 0 };
      this.#windows.set(key, window);
    }
    if (window.count >= limit) return ++window.refused === 1 ? 'first-refusal' : 'refused';
    window.count++;
    return 'granted';
  }
}
