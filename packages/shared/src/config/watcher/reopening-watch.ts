import { existsSync } from 'node:fs';

type Close = () => void;

const RETRY_MS = 500;

/**
 * A watch hangs on the folder that was there when it began: moved away, deleted or checked out anew, the folder under
 * the same path goes unseen. This one waits until there is one again and starts over.
 */
export class ReopeningWatch {
  readonly #path: string;
  readonly #open: (onLost: () => void) => Close;
  readonly #onReplaced: () => void;
  #close: Close | undefined;
  #retry: NodeJS.Timeout | undefined;

  constructor(path: string, open: (onLost: () => void) => Close, onReplaced: () => void) {
    this.#path = path;
    this.#open = open;
    this.#onReplaced = onReplaced;
    this.#start();
  }

  dispose(): void {
    clearTimeout(this.#retry);
    this.#close?.();
    this.#close = undefined;
  }

  #start(): void {
    let isLost = false;
    this.#close = this.#open(() => {
      if (isLost) return;
      isLost = true;
      this.dispose();
      this.#waitForFolder();
    });
  }

  #waitForFolder(): void {
    this.#retry = setTimeout(() => {
      if (!existsSync(this.#path) || !this.#restart()) return this.#waitForFolder();
      this.#onReplaced();
    }, RETRY_MS).unref();
  }

  /** False while the folder can't be watched: it may be gone again, or not be ours to read yet. */
  #restart(): boolean {
    try {
      this.#start();
      return true;
    } catch {
      return false;
    }
  }
}
