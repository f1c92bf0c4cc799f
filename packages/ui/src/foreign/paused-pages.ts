import { attempt } from '@velto/core/attempt';
/* oxlint-disable velto-agent/no-localstorage -- lib/storage.ts belongs to the application, which this floor can't import */
const STORED = 'velto-paused-pages';
const MOST = 100;
const PAUSE_OF_ALL_MS = 2 * 60 * 60 * 1000;

interface Stored {
  names?: string[];
  allUntil?: number;
}

function stored(): Stored {
  return attempt(() => JSON.parse(localStorage.getItem(STORED) ?? '{}') as Stored, {});
}

/** Two texts with the same name cost one of them a click. */
export function nameOfPage(text: string): string {
  let sum = 0;
  for (let index = 0; index < text.length; index++) sum = (Math.imul(sum, 31) + text.charCodeAt(index)) | 0;
  return `${text.length}:${sum}`;
}

/** Pages that are drawn only after a click, in every window. Kept over restarts, which open the same chat again. */
class PausedPages {
  #names = new Set<string>();
  /** A chat can hold one heavy page after the other, and the drawing can't be freed of each. */
  #allUntil = 0;
  readonly #shown = new Set<string>();
  readonly #listeners = new Set<() => void>();

  constructor() {
    this.#read();
    addEventListener('storage', ({ key }) => {
      if (key !== STORED) return;
      this.#read();
      this.#tell();
    });
  }

  has = (name: string): boolean => this.#names.has(name) || (Date.now() < this.#allUntil && !this.#shown.has(name));

  pause(names: string[]): void {
    for (const name of names) {
      this.#names.add(name);
      this.#shown.delete(name);
    }
    this.#write();
  }

  pauseAll(): void {
    this.#allUntil = Date.now() + PAUSE_OF_ALL_MS;
    this.#write();
  }

  show(name: string): void {
    this.#names.delete(name);
    this.#shown.add(name);
    this.#write();
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  #read(): void {
    const { names = [], allUntil = 0 } = stored();
    this.#names = new Set(names);
    this.#allUntil = allUntil;
  }

  #write(): void {
    try {
      const names = [...this.#names].slice(-MOST);
      localStorage.setItem(STORED, JSON.stringify({ names, allUntil: this.#allUntil } satisfies Stored));
    } catch {
      // A full store costs one more standstill after a restart.
    }
    this.#tell();
  }

  #tell(): void {
    for (const tell of this.#listeners) tell();
  }
}

export const pausedPages = new PausedPages();
