import type { SendOn } from '../page-server.ts';
import type { Target, TargetListener } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';

/** A page takes the window over. `begunWith` is the address of ours that the window has begun to load, if any. */
export type TakeOver = (target: Target, begunWith?: string) => TargetListener;

/** The window that a browser starts with, until a page takes it over. */
export class BlankWindow implements TargetListener {
  readonly #target: Target;
  readonly #started: Promise<SendOn>;
  readonly #begunWith: string | undefined;
  #heir: TargetListener | null = null;
  #isClosed = false;

  /** `started` completes when the window's own first navigation is under way. */
  constructor(target: Target, started: Promise<SendOn>, begunWith?: string) {
    this.#target = target;
    this.#started = started;
    this.#begunWith = begunWith;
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
  async giveTo(takeOver: TakeOver): Promise<SendOn> {
    this.#heir = takeOver(this.#target, this.#begunWith);
    // The page answers in order: after this, the scripts of its heir are in place for the next document.
    await this.#target.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    // The window's first navigation would replace one that began before it.
    return await this.#started;
  }
}
