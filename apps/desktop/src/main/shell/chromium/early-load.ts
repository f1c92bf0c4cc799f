import type { Emitter } from '../emitter.ts';
import type { PageEvents } from '../types.ts';
import type { Target } from './browser.ts';

export function isSamePage(one: string, other: string): boolean {
  const [a, b] = [URL.parse(one), URL.parse(other)];
  return a !== null && a.origin === b?.origin && a.pathname === b.pathname;
}

/** What a window has begun to load before the rest of the application was there. */
export class EarlyLoad {
  readonly #target: Target;
  readonly #begunWith: string;
  readonly #events: Emitter<PageEvents>;

  constructor(target: Target, begunWith: string, events: Emitter<PageEvents>) {
    this.#target = target;
    this.#begunWith = begunWith;
    this.#events = events;
  }

  /** The window that was expected may have gone, or show another chat: its page can still be told, as it waits for us. */
  correctAddress(url: string): void {
    if (this.#begunWith === url) return;
    const [from, to] = [this.#begunWith, url].map((address) => JSON.stringify(address));
    const source = `if (location.href === ${from}) history.replaceState(null, '', ${to});`;
    const script = this.#target.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true });
    const remove = async () => this.#target.send('Page.removeScriptToEvaluateOnNewDocument', (await script) as object);
    const forget = this.#events.on('ready', () => {
      forget();
      remove().catch(() => {});
    });
  }

  /** Where it stands, which may be anywhere between asked for and whole. None when the window shows something else. */
  async look(): Promise<'on its way' | { url: string; isWhole: boolean } | undefined> {
    const expression = `[location.href, document.readyState]`;
    const answer = await this.#target.send('Runtime.evaluate', { expression, returnByValue: true }).catch(() => null);
    const [url, state] =
      (answer as { result: { value: [url: string, readyState: string] } } | null)?.result.value ?? [];
    if (!url || url === 'about:blank') return 'on its way';
    return isSamePage(url, this.#begunWith) ? { url, isWhole: state === 'complete' } : undefined;
  }
}
