/* oxlint-disable velto-agent/no-localstorage -- lib/storage.ts belongs to the application, which this floor can't import */
const STORED = 'velto-paused-pages';
const MOST = 100;

function stored(): string[] {
  try {
    return JSON.parse(localStorage.getItem(STORED) ?? '[]') as string[];
  } catch {
    return [];
  }
}

/** Two texts with the same name cost one of them a click. */
export function nameOfPage(text: string): string {
  let sum = 0;
  for (let index = 0; index < text.length; index++) sum = (Math.imul(sum, 31) + text.charCodeAt(index)) | 0;
  return `${text.length}:${sum}`;
}

/** Pages that are drawn only after a click. Kept over restarts, which open the same chat again. */
export class PausedPages {
  readonly #names = new Set(stored());
  readonly #listeners = new Set<() => void>();

  has = (name: string): boolean => this.#names.has(name);

  set(name: string, isPaused: boolean): void {
    if (isPaused) this.#names.add(name);
    else this.#names.delete(name);
    try {
      localStorage.setItem(STORED, JSON.stringify([...this.#names].slice(-MOST)));
    } catch {
      // A full store costs one more standstill after a restart.
    }
    for (const tell of this.#listeners) tell();
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };
}

export const pausedPages = new PausedPages();
