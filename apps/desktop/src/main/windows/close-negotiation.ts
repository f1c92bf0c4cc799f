import type { Page } from '../shell/types.ts';

export type WindowCloseRequestSource = 'window-button' | 'keyboard-shortcut' | 'leave-wish' | 'quit';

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
  readonly #answers = new Map<number, (agrees: boolean) => void>();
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

  /**
   * Before a quit or a reload. A page that would lose input asks its user; one that says nothing in time holds up
   * neither.
   */
  async agreesToLeave(page: Page): Promise<boolean> {
    if (this.#answers.has(page.id)) {
      // The earlier wish goes on when the user has answered.
      page.focus();
      return false;
    }
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const stopListening = [page.on('closed', () => resolve(true)), page.on('ready', () => resolve(false))];
    this.#answers.set(page.id, resolve);
    this.cancel(page.id);
    this.#waiting.set(page.id, setTimeout(resolve, CLOSE_FALLBACK_MS, true));
    this.#ask(page, { source: 'leave-wish' });
    const agrees = await promise;
    for (const stop of stopListening) stop();
    this.#answers.delete(page.id);
    this.cancel(page.id);
    return agrees;
  }

  isAskedToLeave = (pageId: number): boolean => this.#answers.has(pageId);
  answerLeaving = (pageId: number, agrees: boolean): void => this.#answers.get(pageId)?.(agrees);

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
