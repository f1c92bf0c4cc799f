import type { Emitter } from '../emitter.ts';
import type { OpenPageOptions, PageEvents } from '../types.ts';
import type { Target } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';

interface Frame {
  id: string;
  parentId?: string;
  url: string;
  unreachableUrl?: string;
}

/** Where a page is and how far it has loaded, from what the browser reports about its frames. */
export class PageNavigation {
  readonly #startUrl: string;
  readonly #isOurs: boolean;
  readonly #events: Emitter<PageEvents>;
  readonly #frames = new Set<string>();
  #url: string;
  #loading = true;
  /** The browser first tells of a wish, which can be dropped, and then that it follows it. */
  #navigating: false | 'wanted' | 'begun' = false;
  /** A window that a page opens is empty first. */
  #isRequested = true;
  #ready = false;
  /** A first window begins with the start page, of which nobody outside hears. */
  #blank: boolean;
  /** The browser shows its own page about a failed load. */
  #failed = false;
  #isWhole = false;

  constructor(
    { url, profile }: Pick<OpenPageOptions, 'url' | 'profile'>,
    startUrl: string,
    events: Emitter<PageEvents>,
  ) {
    this.#url = url;
    this.#isOurs = this.#blank = profile === 'app';
    this.#startUrl = startUrl;
    this.#events = events;
  }

  get url(): string {
    return this.#url;
  }

  get isLoading(): boolean {
    return this.#loading;
  }

  /** The page is being left for another, which is no wish to close its window. */
  get isUnderWay(): boolean {
    return this.#navigating !== false;
  }

  hasFrame(id: string): boolean {
    return this.#frames.has(id);
  }

  begin(url: string): void {
    this.#url = url;
    this.#loading = true;
  }

  /** Tells of a load that was under way before anybody listened. */
  catchUp(target: Target, url: string, isWhole: boolean): void {
    if (this.#blank) this.#navigated({ id: target.id, url });
    if (isWhole && !this.#ready) this.#loaded(target);
  }

  follow(target: Target, { method, params }: CdpEvent): void {
    switch (method) {
      case 'Page.frameRequestedNavigation':
        if (params['frameId'] !== target.id) return;
        this.#navigating ||= 'wanted';
        this.#isRequested = true;
        return;
      case 'Page.frameStartedNavigating':
        if (params['frameId'] === target.id) this.#navigating = 'begun';
        return;
      case 'Page.frameStartedLoading':
        if (params['frameId'] === target.id) this.#setLoading(true);
        return;
      case 'Page.frameClearedScheduledNavigation':
        // It comes for one that has begun as well, before the page's frames are asked whether they may be left.
        if (params['frameId'] === target.id && this.#navigating === 'wanted') this.#navigating = false;
        return;
      case 'Page.frameStoppedLoading':
        if (params['frameId'] === target.id) this.#stopped(target);
        return;
      case 'Page.frameNavigated':
        return this.#navigated(params['frame'] as Frame);
      case 'Page.navigatedWithinDocument':
        if (params['frameId'] === target.id) this.#moved(params['url'] as string);
        return;
      case 'Page.loadEventFired':
        return this.#loaded(target);
      case 'Page.frameAttached':
        return void this.#frames.add(params['frameId'] as string);
    }
  }

  #stopped(target: Target): void {
    // The browser's Escape key ends a load half-way, even before a page can take it, and the window would stay empty.
    if (this.#isOurs && !this.#isWhole) target.send('Page.navigate', { url: this.#url }).catch(() => {});
    this.#setLoading(false);
  }

  #setLoading(isLoading: boolean): void {
    this.#loading = isLoading;
    if (!isLoading) this.#navigating = false;
    this.#events.emit('loading', isLoading);
  }

  #navigated(frame: Frame): void {
    if (frame.parentId) return;
    this.#frames.clear();
    this.#navigating = false;
    this.#events.emit('opened', this.#isRequested);
    this.#isRequested = frame.url === 'about:blank';
    this.#blank = frame.url.startsWith(this.#startUrl);
    if (this.#blank) return;
    this.#failed = frame.unreachableUrl !== undefined;
    this.#isWhole = this.#failed;
    if (frame.unreachableUrl) this.#events.emit('load-failed', frame.unreachableUrl);
    else this.#moved(frame.url);
  }

  #moved(url: string): void {
    this.#url = url;
    this.#events.emit('navigated', url);
  }

  #loaded(target: Target): void {
    if (this.#blank || this.#failed) return;
    this.#loading = false;
    this.#isWhole = true;
    if (!this.#ready) {
      this.#ready = true;
      // Without this, "back" leads to the blank page that the window started with.
      target.send('Page.resetNavigationHistory').catch(() => {});
      this.#events.emit('ready');
    }
    this.#events.emit('loaded');
  }
}
