import { windowLog } from '../logger/index.ts';
import type { Page } from '../shell/types.ts';

const DEV_RETRIES = 5;
const RETRIES = 8;
const RETRY_DELAY_MS = 1000;

interface PageSources {
  /** The address of the built page. */
  page(): string;
  devPage?: string;
}

/** Loads a page again that failed to load: a few times from a development server that may still start, then built. */
export class PageLoader {
  readonly #page: Page;
  readonly #sources: PageSources;
  #failures = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(page: Page, sources: PageSources) {
    this.#page = page;
    this.#sources = sources;
    page.on('loaded', () => (this.#failures = 0));
    page.on('load-failed', (error) => this.#retry(error));
  }

  dispose(): void {
    clearTimeout(this.#timer);
  }

  #retry(error: string): void {
    this.#failures++;
    windowLog.warn(`The page of window ${this.#page.id} failed to load (attempt ${this.#failures}):`, error);
    if (this.#failures > RETRIES) return;
    const address = new URL(this.#sources.page());
    const { devPage } = this.#sources;
    const isDev = devPage !== undefined && this.#failures <= DEV_RETRIES;
    const url = isDev ? new URL(address.search, devPage).href : address.href;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#page.load(url), RETRY_DELAY_MS);
  }
}
