import { setTimeout as delay } from 'node:timers/promises';
import type { Download, OpenPageOptions } from '../types.ts';
import { Browser, type Adopt, type Target } from './browser.ts';
import type { CdpEvent } from './cdp-connection.ts';
import type { ChromiumPage } from './chromium-page.ts';

export interface BrowserHostOptions {
  executable: string;
  flags: () => string[];
  visible: boolean;
  /** Where an invisible browser saves downloads; a visible one follows its user's settings. */
  downloadDir: string;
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
  readonly #downloads = new Map<string, { page: ChromiumPage | undefined; download: Download }>();
  #browser: Browser | null = null;
  #lastEnd: Promise<void> = Promise.resolve();
  #queue: Promise<unknown> = Promise.resolve();
  #restarts: number[] = [];
  #closing = false;

  constructor(options: BrowserHostOptions) {
    this.#options = options;
  }

  /** Windows open one after the other: the browser doesn't say which request a new window belongs to. */
  open(page: ChromiumPage, { bounds, minimised }: Pick<OpenPageOptions, 'bounds' | 'minimised'>): Promise<void> {
    this.#pages.add(page);
    const opened = this.#queue.then(async () => {
      if (this.#browser) await this.#openWindow(this.#browser, page, bounds);
      else await this.#startWith(page);
      // The features of a new window name the size of its content, and an invisible browser ignores them.
      page.setBounds(bounds);
      if (minimised) page.minimise();
    });
    this.#queue = opened.catch(() => {});
    return opened;
  }

  closed(page: ChromiumPage): void {
    this.#pages.delete(page);
    if (this.#pages.size > 0 || !this.#browser || this.#closing) return;
    // A visible browser ends with its last window, an invisible one would stay; the next start needs the profile free.
    this.#lastEnd = this.#browser.close();
    this.#browser = null;
  }

  async send(method: string, params?: object): Promise<unknown> {
    return await this.#browser?.send(method, params);
  }

  async close(): Promise<void> {
    this.#closing = true;
    await this.#browser?.close();
    await this.#lastEnd;
  }

  async #startWith(page: ChromiumPage): Promise<void> {
    await this.#lastEnd;
    let firstTarget: Target | undefined;
    const adoptFirst: Adopt = (target) => {
      firstTarget = target;
      return page.adopt(target);
    };
    let browser: Browser | null = null;
    browser = await Browser.start(
      {
        executable: this.#options.executable,
        flags: this.#options.flags(),
        onUnexpected: (target) => {
          browser?.send('Target.closeTarget', { targetId: target.id }).catch(() => {});
          return null;
        },
        onEvent: (event) => this.#event(event),
        onExit: () => this.#exited(browser),
      },
      adoptFirst,
    );
    this.#browser = browser;
    const downloads = this.#options.visible
      ? { behavior: 'default' }
      : { behavior: 'allow', downloadPath: this.#options.downloadDir };
    browser.send('Browser.setDownloadBehavior', { ...downloads, eventsEnabled: true }).catch(this.#options.report);
    await blankPageLoaded(firstTarget!);
    await page.load(page.url());
  }

  async #openWindow(browser: Browser, page: ChromiumPage, bounds: OpenPageOptions['bounds']): Promise<void> {
    const attached = Promise.withResolvers<boolean>();
    const forget = browser.expectTarget((target) => {
      attached.resolve(true);
      return page.adopt(target);
    });
    const opener = [...this.#pages].find((other) => other !== page && other.hasTarget);
    const expression = opener?.openExpression(page.url(), windowFeatures(bounds)) ?? '';
    const asked = await opener?.cdp('Runtime.evaluate', { expression, userGesture: true }).catch(() => null);
    if (!asked) browser.send('Target.createTarget', { url: page.url(), newWindow: true }).catch(attached.reject);
    const opened = await Promise.race([attached.promise, delay(OPEN_TIMEOUT, false, { ref: false })]);
    forget();
    if (!opened) throw new Error('The browser opened no window');
  }

  #exited(browser: Browser | null): void {
    if (!browser || browser !== this.#browser) return;
    this.#browser = null;
    if (this.#closing || this.#pages.size === 0) return;
    this.#restarts = [...this.#restarts.filter((time) => time > Date.now() - 60_000), Date.now()];
    if (this.#restarts.length > RESTARTS_PER_MINUTE) return this.#options.onGivenUp();
    for (const page of this.#pages) page.abandon();
    for (const page of this.#pages) {
      this.open(page, { bounds: page.bounds(), minimised: !page.isVisible() }).catch(this.#options.report);
    }
  }

  #event({ method, params }: CdpEvent): void {
    if (method === 'Browser.downloadWillBegin') {
      const { guid, url, suggestedFilename, frameId } = params as Record<string, string>;
      const page = [...this.#pages].find((candidate) => candidate.targetId === frameId);
      const download: Download = {
        id: guid!,
        url: url!,
        fileName: suggestedFilename!,
        path: '',
        state: 'started',
        receivedBytes: 0,
        totalBytes: 0,
      };
      this.#downloads.set(guid!, { page, download });
      page?.emitDownload(download);
    } else if (method === 'Browser.downloadProgress') {
      this.#downloadProgress(params as unknown as DownloadProgress);
    }
  }

  #downloadProgress({ guid, state, receivedBytes, totalBytes, filePath }: DownloadProgress): void {
    const known = this.#downloads.get(guid);
    if (!known) return;
    const named = { inProgress: 'progress', completed: 'completed', canceled: 'canceled' } as const;
    known.download = { ...known.download, state: named[state], receivedBytes, totalBytes, path: filePath ?? '' };
    if (state !== 'inProgress') this.#downloads.delete(guid);
    known.page?.emitDownload(known.download);
  }
}

interface DownloadProgress {
  guid: string;
  state: 'inProgress' | 'completed' | 'canceled';
  receivedBytes: number;
  totalBytes: number;
  filePath?: string;
}

export function windowFeatures({ x, y, width, height }: OpenPageOptions['bounds']): string {
  const place = { width, height, left: x, top: y };
  const given = Object.entries(place).filter(([, value]) => value !== undefined);
  return ['popup', 'noopener', ...given.map(([name, value]) => `${name}=${Math.round(value!)}`)].join(',');
}

/** A navigation that starts before the first window's blank page has loaded is lost to it. */
async function blankPageLoaded(target: Target): Promise<void> {
  const expression = `new Promise((done) => {
    const loaded = document.readyState === 'complete' && location.href !== 'about:blank';
    if (loaded) done(); else addEventListener('load', done);
  })`;
  for (let attempt = 0; attempt < 50; attempt++) {
    // It fails when the document it runs in is replaced, which is the very thing it waits for.
    const done = await target.send('Runtime.evaluate', { expression, awaitPromise: true }).catch(() => null);
    if (done) return;
    await delay(10);
  }
}
