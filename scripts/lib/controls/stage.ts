/*
 * Serves the playground with Vite, opens it in a browser and drives one page of it at a time
 * through a `Stage`. `openPlayground` owns the server and the browser; its stages share both, as
 * well as the one list of page errors. A stage is told what to draw through the page's location
 * hash, then waits for the new drawing before anything acts on it. Keys go through Playwright,
 * held or moving fingers through Chromium's own protocol.
 */
import { join } from 'node:path';
import { chromium, type BrowserContextOptions, type Locator, type Page } from 'playwright-core';
import { createServer } from 'vite';

export interface Shown {
  id: string;
  variant?: string;
  zoom?: number;
}

const WINDOW = { width: 900, height: 640 };
/** The first visit prepares all libraries. */
const FIRST_VISIT_MS = 240_000;

/**
 * Runs inside the page, hence a string. One pixel of slack allows for rounding: in a window 900
 * wide, a right edge at 900.6 passes and one at 901.5 is reported.
 */
const FIND_CUT_POPUPS = `[...document.querySelectorAll('[role=dialog], [role=menu], [data-slot=select-content]')]
  .filter((popup) => {
    const { left, top, right, bottom } = popup.getBoundingClientRect();
    return left < -1 || top < -1 || right > innerWidth + 1 || bottom > innerHeight + 1;
  })
  .map((popup) => popup.dataset.slot + ' reaches beyond the window')`;

/** The playground's page that draws one entry. */
export class Stage {
  readonly page: Page;
  #run = 0;

  constructor(page: Page) {
    this.page = page;
  }

  /**
   * Gives each component once without a variant and once for each variant, so one with two
   * variants yields three entries.
   */
  list(categories: string[]): Promise<Shown[]> {
    return this.page.evaluate(`import('/playground/registry/index.ts').then(({ componentRegistry }) =>
      componentRegistry
        .filter(({ category }) => ${JSON.stringify(categories)}.includes(category))
        .flatMap(({ id, variants }) => [{ id }, ...variants.map(({ name }) => ({ id, variant: name }))]))`);
  }

  async show({ zoom = 1, ...shown }: Shown): Promise<void> {
    // To its page, a zoomed window is a smaller one.
    await this.page.setViewportSize({
      width: Math.round(WINDOW.width / zoom),
      height: Math.round(WINDOW.height / zoom),
    });
    // The growing `run` makes the hash differ even when the same entry is shown twice; an
    // unchanged hash would raise no event. Encoding also removes the double quotes that would end
    // the string in the script below.
    const hash = encodeURIComponent(JSON.stringify({ ...shown, run: ++this.#run }));
    // Marking the present drawing first lets the next line tell the new one from it. Without the
    // mark, the wait would end at once on the old drawing.
    await this.page.evaluate(`document.querySelector('[data-stage]').dataset.stage = 'old'; location.hash = "${hash}"`);
    await this.page.locator('[data-stage]:not([data-stage=old])').waitFor({ state: 'attached' });
  }

  findCutPopups(): Promise<string[]> {
    return this.page.evaluate(FIND_CUT_POPUPS);
  }

  /** Gives the page a frame after each key, as a hand does: popups take the focus only then. */
  async press(...keys: string[]): Promise<void> {
    for (const key of keys) {
      await this.page.keyboard.press(key);
      // The first callback still runs before its frame is painted; the second comes one frame
      // later.
      await this.page.evaluate('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))');
    }
  }

  async tabTo(target: Locator): Promise<void> {
    await target.waitFor();
    // The focus is checked before each Tab, so a target that already has it needs no key, and one
    // 29 Tabs away is still found.
    for (let step = 0; step < 30; step++) {
      if (await target.and(this.page.locator(':focus')).count()) return;
      await this.press('Tab');
    }
    throw new Error(`Tab never reaches ${target}`);
  }

  /** Puts a finger on the middle of the target, and lifts it when `meanwhile` is done. */
  async touch(target: Locator, meanwhile: (moveBy: (x: number, y: number) => Promise<void>) => Promise<unknown>) {
    // A trial tap scrolls the target into view and waits until it holds still, without touching
    // it. The box would be out of date if it were measured earlier.
    await target.tap({ trial: true });
    const box = (await target.boundingBox())!;
    const at = (x: number, y: number) => [{ x: box.x + box.width / 2 + x, y: box.y + box.height / 2 + y }];
    const screen = await this.page.context().newCDPSession(this.page);
    await screen.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: at(0, 0) });
    await meanwhile(async (x, y) => {
      // Moves in quarters, as a drag needs more than one jump: 80 pixels go by way of 20, 40 and
      // 60. Distances count from where the finger came down, not from its last place.
      for (const part of [0.25, 0.5, 0.75, 1])
        await screen.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: at(x * part, y * part) });
    }).finally(() => screen.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] }));
  }

  swipe(target: Locator, x: number, y: number): Promise<void> {
    return this.touch(target, (moveBy) => moveBy(x, y));
  }
}

export async function openPlayground() {
  const configFile = join(import.meta.dirname, '../../../apps/desktop/vite.config.ts');
  // With a port that may change, the address has to be taken from `resolvedUrls`. Without
  // watching, edits to the sources can't reload a page in the middle of a gesture.
  const settings = { strictPort: false, hmr: false, watch: null };
  const server = await (await createServer({ configFile, logLevel: 'error', server: settings })).listen();
  const browser = await chromium.launch({ executablePath: process.env['VELTO_BROWSER'] });
  const errors: string[] = [];
  return {
    errors,
    async openStage(options: BrowserContextOptions): Promise<Stage> {
      const page = await browser.newPage({ viewport: WINDOW, ...options });
      // Attached before the page is opened, so errors while loading are caught too.
      page.on('pageerror', (error) => errors.push(String(error)));
      await page.goto(`${server.resolvedUrls!.local[0]}playground.html?stage#buttons`, { timeout: FIRST_VISIT_MS });
      await page.locator('[data-stage]').waitFor({ timeout: FIRST_VISIT_MS });
      // Set only after the slow first visit; from here on a missing element fails after 30
      // seconds.
      page.setDefaultTimeout(30_000);
      return new Stage(page);
    },
    async [Symbol.asyncDispose]() {
      // The browser goes first, so that no page is left asking a closed server.
      await browser.close();
      await server.close();
    },
  };
}
