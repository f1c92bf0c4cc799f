import type { SendOn } from '../page-server.ts';
import type { Adopt, Target, TargetListener } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';

/** The window that a browser starts with, until a page takes it over. */
export class BlankWindow implements TargetListener {
  readonly #target: Target;
  readonly #started: Promise<SendOn>;
  #heir: TargetListener | null = null;
  #isClosed = false;

  /** `started` completes when the window's own first navigation is under way. */
  constructor(target: Target, started: Promise<SendOn>) {
    this.#target = target;
    this.#started = started;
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

  /** The window's first navigation may still be sent on to the heir's page. */
  async giveTo(adopt: Adopt): Promise<SendOn> {
    this.#heir = adopt(this.#target);
    // The page answers in order: after this, the scripts of its heir are in place for the next document.
    await this.#target.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    // The window's first navigation would replace one that began before it.
    return await this.#started;
  }
}
