import { setTimeout as delay } from 'node:timers/promises';
import type { Adopt, Target, TargetListener } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';

/** The window that a browser starts with, until a page takes it over. */
export class BlankWindow implements TargetListener {
  readonly #target: Target;
  #heir: TargetListener | null = null;
  #isClosed = false;

  constructor(target: Target) {
    this.#target = target;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  event(event: CdpEvent): void {
    this.#heir?.event(event);
  }

  detached(): void {
    this.#isClosed = true;
    this.#heir?.detached();
  }

  async giveTo(adopt: Adopt): Promise<void> {
    this.#heir = adopt(this.#target);
    await this.#loaded();
  }

  /** A navigation that starts before the blank page has loaded is lost to it. */
  async #loaded(): Promise<void> {
    const expression = `new Promise((done) => {
      const loaded = document.readyState === 'complete' && location.href !== 'about:blank';
      if (loaded) done(); else addEventListener('load', done);
    })`;
    for (let attempt = 0; attempt < 50; attempt++) {
      // It fails when the document it runs in is replaced, which is the very thing it waits for.
      const done = await this.#target.send('Runtime.evaluate', { expression, awaitPromise: true }).catch(() => null);
      if (done) return;
      await delay(10);
    }
  }
}
