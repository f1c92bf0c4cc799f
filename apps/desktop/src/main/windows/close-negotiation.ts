import type { Page } from '../shell/types.ts';

export type WindowCloseRequestSource = 'window-button' | 'keyboard-shortcut' | 'quit';

export interface WindowCloseRequest {
  source: WindowCloseRequestSource;
}

const CLOSE_FALLBACK_MS = 3000;

/**
 * Gives a page the chance to close a layer of its own instead of the window. A page that never answers loses its
 * window after a while.
 */
export class CloseNegotiation {
  readonly #waiting = new Map<number, NodeJS.Timeout>();
  readonly #ask: (page: Page, request: WindowCloseRequest) => void;
  #quitting = false;

  constructor(ask: (page: Page, request: WindowCloseRequest) => void) {
    this.#ask = ask;
  }

  setQuitting(quitting: boolean): void {
    this.#quitting = quitting;
  }

  request(page: Page, source: WindowCloseRequestSource): void {
    if ((this.#quitting && source !== 'quit') || page.isDestroyed()) return page.destroy();
    this.cancel(page.id);
    const close = () => {
      this.#waiting.delete(page.id);
      page.destroy();
    };
    this.#waiting.set(page.id, setTimeout(close, CLOSE_FALLBACK_MS));
    this.#ask(page, { source });
  }

  /** Settles when the page has saved what it holds and is gone, or has had its time. */
  closeForQuit(page: Page): Promise<void> {
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, CLOSE_FALLBACK_MS);
      page.on('closed', () => {
        clearTimeout(timer);
        resolve();
      });
      this.request(page, 'quit');
    });
  }

  cancel(pageId: number): void {
    clearTimeout(this.#waiting.get(pageId));
    this.#waiting.delete(pageId);
  }
}
