import { setTimeout as delay } from 'node:timers/promises';
import type { SendOn } from '../page-server.ts';
import type { OpenPageOptions, PageSending } from '../types.ts';
import { BlankWindow } from './blank-window.ts';
import { Browser, type Target, type TargetListener } from './browser.ts';
import type { EarlyBrowser } from './browser-process.ts';
import type { ChromiumPage } from './chromium-page.ts';
import { Downloads } from './downloads.ts';
import { SendingWatch } from './sending-watch.ts';

type WindowPlace = OpenPageOptions['bounds'];

interface BrowserHostOptions {
  executable: string;
  flags: (firstWindow: WindowPlace | undefined, withoutWindow: boolean) => string[];
  /** Runs before each start, while no browser uses the profile. */
  prepareProfile(): void | Promise<void>;
  visible: boolean;
  /** All windows are ours, without an address bar; others are the user's own business. */
  hasOwnWindows: boolean;
  /** Completes when the next browser has begun to load the page that it starts with. */
  whenStarted(): Promise<SendOn>;
  /** Where an invisible browser saves downloads, and one for others; a visible one follows its user's settings. */
  downloadDir: string;
  isForOthers: boolean;
  /** Makes the page for a window that a web page or the user opened. */
  createPopup(): ChromiumPage;
  onPopup(page: ChromiumPage, opener: ChromiumPage | undefined): void;
  /** Of the pages of others. */
  onSending(sending: PageSending): void;
  report(error: unknown): void;
  /** The browser ended so often that there is no use in starting it once more. */
  onGivenUp(): void;
}

const RESTARTS_PER_MINUTE = 5;
const OPEN_TIMEOUT = 10_000;

/** Keeps one browser running for as long as it has pages, and brings it back with all of them when it was killed. */
export class BrowserHost {
  readonly #options: BrowserHostOptions;
  readonly #pages = new Set<ChromiumPage>();
  readonly #downloads: Downloads;
  readonly sendings: SendingWatch | undefined;
  #browser: Browser | null = null;
  #blank: BlankWindow | null = null;
  #lastEnd: Promise<void> = Promise.resolve();
  #queue: Promise<unknown> = Promise.resolve();
  #restarts: number[] = [];
  #closing = false;

  constructor(options: BrowserHostOptions) {
    this.#options = options;
    const pageOfFrame = (id: string) => [...this.#pages].find((page) => page.hasFrame(id));
    this.#downloads = new Downloads(pageOfFrame, options.downloadDir);
    const { hasOwnWindows, onSending } = options;
    this.sendings = hasOwnWindows ? undefined : new SendingWatch({ pageOfFrame, onSending });
  }

  /** For a browser that was started ahead of its first page, which then takes over the blank window. */
  takeOver(early: EarlyBrowser): void {
    // The first page tries again, and its failure is told.
    this.#inOrder(() => this.#start(early.firstWindow, false, early))
      .then(early.hasStarted)
      .catch(() => {});
  }

  open(page: ChromiumPage, { bounds, minimised }: Pick<OpenPageOptions, 'bounds' | 'minimised'>): Promise<void> {
    this.#pages.add(page);
    return this.#inOrder(async () => {
      if (page.isDestroyed()) return;
      const isUnseen = Boolean(minimised) && !this.#options.hasOwnWindows;
      if (!this.#browser) await this.#start(bounds, isUnseen);
      const blank = this.#blank;
      this.#blank = null;
      if (blank && !blank.isClosed) {
        const sendOn = await blank.giveTo(page.adopt);
        // The features of a new window name the size of its content, and an invisible browser ignores them.
        if (!isUnseen) page.setBounds(bounds);
        if (!(await page.goOn()) && !sendOn(page.url())) await page.load(page.url());
      } else {
        await this.#openWindow(page, bounds, isUnseen);
        if (!isUnseen) page.setBounds(bounds);
      }
      if (minimised) page.minimise();
    });
  }

  closed(page: ChromiumPage): void {
    this.#pages.delete(page);
    if (this.#pages.size > 0 || !this.#browser || this.#closing) return;
    // A visible browser ends with its last window, an invisible one would stay; the next start needs the profile free.
    this.#lastEnd = this.#browser.close();
    this.#browser = null;
  }

  async send(method: string, params?: object): Promise<unknown> {
    if (!this.#browser) throw new Error(`${method}: the browser is not running`);
    return await this.#browser.send(method, params);
  }

  /** From now on a browser that ends stays away. */
  letGo(): void {
    this.#closing = true;
  }

  async close(): Promise<void> {
    this.letGo();
    await this.#browser?.close();
    await this.#lastEnd;
  }

  /** One after the other: the browser doesn't say which request a new window belongs to. */
  #inOrder<T>(step: () => Promise<T>): Promise<T> {
    const done = this.#queue.then(step);
    this.#queue = done.catch(() => {});
    return done;
  }

  async #start(place: WindowPlace | undefined, isUnseen: boolean, early?: EarlyBrowser): Promise<void> {
    await this.#lastEnd;
    const { executable, flags, prepareProfile, visible, hasOwnWindows, whenStarted, downloadDir, report, isForOthers } =
      this.#options;
    if (!early) await prepareProfile();
    const started = early?.started ?? (isUnseen ? Promise.resolve(() => false) : whenStarted());
    const first = Promise.withResolvers<BlankWindow>();
    let browser: Browser | null = null;
    browser = await Browser.start({
      executable,
      flags: flags(place, isUnseen),
      running: early?.process,
      firstTarget: isUnseen ? { url: 'about:blank', ...unseenWindow(place) } : undefined,
      hasPopups: !hasOwnWindows,
      onFirstTarget: (target) => {
        const blank = new BlankWindow(target, started, early?.url);
        first.resolve(blank);
        return blank;
      },
      onUnexpectedTarget: (target) => {
        if (!hasOwnWindows) return this.#adoptPopup(target);
        browser?.send('Target.closeTarget', { targetId: target.id }).catch(() => {});
        return null;
      },
      onWorker: this.sendings?.watchWorker,
      onEvent: (event) => {
        this.#downloads.event(event);
        this.sendings?.event(event);
      },
      onExit: () => {
        this.sendings?.forget();
        this.#exited(browser);
      },
    });
    this.#browser = browser;
    this.sendings?.start(browser.send.bind(browser)).catch(report);
    this.#blank = await first.promise;
    const downloads =
      visible && !isForOthers ? { behavior: 'default' } : { behavior: 'allowAndName', downloadPath: downloadDir };
    browser.send('Browser.setDownloadBehavior', { ...downloads, eventsEnabled: true }).catch(report);
  }

  #adoptPopup(target: Target): TargetListener {
    const opener = [...this.#pages].find((page) => page.hasTarget && page.targetId === target.openerId);
    const page = this.#options.createPopup();
    this.#pages.add(page);
    const listener = page.adopt(target);
    this.#options.onPopup(page, opener);
    return listener;
  }

  async #openWindow(page: ChromiumPage, place: WindowPlace, isUnseen: boolean): Promise<void> {
    const attached = Promise.withResolvers<boolean>();
    const forget = this.#browser!.expectTarget((target) => {
      attached.resolve(true);
      return page.adopt(target);
    });
    const openers = this.#options.hasOwnWindows ? [...this.#pages] : [];
    const opener = openers.find((other) => other !== page && other.hasTarget);
    const expression = opener?.openExpression(page.url(), windowFeatures(place)) ?? '';
    const asked = await opener?.cdp('Runtime.evaluate', { expression, userGesture: true }).catch(() => null);
    const window = isUnseen ? unseenWindow(place) : { newWindow: true };
    // A target that is made with its address can begin to load before the page's bridge is in place.
    const url = page.url();
    const firstUrl = this.#options.hasOwnWindows ? url : 'about:blank';
    if (!asked) this.send('Target.createTarget', { url: firstUrl, ...window }).catch(attached.reject);
    const opened = await Promise.race([attached.promise, delay(OPEN_TIMEOUT, false, { ref: false })]).finally(forget);
    if (!opened) throw new Error('The browser opened no window');
    if (firstUrl !== url) await page.load(url);
  }

  #exited(browser: Browser | null): void {
    if (!browser || browser !== this.#browser) return;
    this.#browser = null;
    if (this.#closing || this.#pages.size === 0) return;
    this.#restarts = [...this.#restarts.filter((time) => time > Date.now() - 60_000), Date.now()];
    const { visible, hasOwnWindows, report } = this.#options;
    const isGivenUp = this.#restarts.length > RESTARTS_PER_MINUTE;
    if (isGivenUp && hasOwnWindows) return this.#options.onGivenUp();
    const pages = [...this.#pages].filter((page) => page.hasTarget);
    // A foreign page that came back in front would take the keys of who is writing elsewhere.
    const staysBehind = visible && !hasOwnWindows;
    for (const page of pages) page.abandon();
    for (const page of pages) {
      // A foreign page that brings its browser down costs the panes, and not the application.
      if (isGivenUp) page.destroy();
      else this.open(page, { bounds: page.bounds(), minimised: staysBehind || !page.isVisible() }).catch(report);
    }
  }
}

/** Minimised afterwards, a window would hold the keyboard for a moment. */
function unseenWindow(place: WindowPlace | undefined) {
  return { newWindow: true, background: true, windowState: 'minimized', width: place?.width, height: place?.height };
}

function windowFeatures({ x, y, width, height }: WindowPlace): string {
  const place = { width, height, left: x, top: y };
  const given = Object.entries(place).filter(([, value]) => value !== undefined);
  return ['popup', 'noopener', ...given.map(([name, value]) => `${name}=${Math.round(value!)}`)].join(',');
}
