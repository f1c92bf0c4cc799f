/*
 * Builds the playground, serves it on a free local port and clicks through it in two pages of one
 * browser, light and dark at the same time. A sweep collects its faults instead of throwing, so
 * one run reports those of both schemes together. Before that, the product's own pages are
 * searched for playground sources, which needs them built already, with source maps.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { loadavg } from 'node:os';
import { join } from 'node:path';
import { chromium, type Browser, type Page } from 'playwright-core';
import { build, preview, type InlineConfig, type Plugin } from 'vite';
import { PROJECT_ROOT } from '../../apps/desktop/src/main/host/paths.ts';
import pagesConfig from '../../apps/desktop/vite.config.ts';

/**
 * Limits each wait of a page as well as the wait for what a drawing loads.
 */
const PATIENCE_MS = 90_000;
const PAGES = join(PROJECT_ROOT, 'apps/desktop/dist/renderer');
const ENTRY_BUTTONS = 'nav button';
const VARIANT_BUTTONS = 'aside > button';

/** Built, since a development server hands out its thousands of modules slowly; with React's warnings left in. */
const CONFIG: InlineConfig = {
  ...pagesConfig,
  configFile: false,
  logLevel: 'error',
  plugins: (pagesConfig.plugins as Plugin[]).filter(({ name = '' }) => !name.startsWith('velto:')),
  define: { 'process.env.NODE_ENV': '"development"' },
  preview: { host: '127.0.0.1', port: 0 },
  build: {
    outDir: join(PROJECT_ROOT, '.cache/playground'),
    emptyOutDir: true,
    target: 'esnext',
    minify: false,
    reportCompressedSize: false,
    rollupOptions: { input: join(pagesConfig.root!, 'playground.html') },
  },
};

/** Every entry and variant of the playground draws in a real browser, and the product's pages hold none of them. */
export default async function run(): Promise<string[]> {
  assert.deepEqual(playgroundSourcesInPages(), []);
  await build(CONFIG);
  // Disposes in reverse order: the browser closes first, then the server that its pages load from.
  await using owned = new AsyncDisposableStack();
  const server = owned.adopt(await preview(CONFIG), (started) => started.close());
  const browser = owned.use(await chromium.launch({ executablePath: process.env['VELTO_BROWSER'] }));
  const url = server.resolvedUrls!.local[0]!;
  const sweeps = await Promise.all([sweep(browser, url, 'light'), sweep(browser, url, 'dark')]);
  // A fault names its entry and scheme, so the set only drops repetitions within one drawing's
  // name.
  assert.deepEqual([...new Set(sweeps.flatMap(({ faults }) => faults))], []);
  return [...sweeps.map(({ summary }) => summary), `load ${loadavg()[0]!.toFixed(1)}`];
}

/**
 * A bundle's file name doesn't tell what went into it, but the sources in its map do. Without any
 * map the search would find nothing and pass, hence the assertion. File names are searched too,
 * relative to the folder, so that the path of the checkout doesn't count.
 */
function playgroundSourcesInPages(): string[] {
  const maps = globSync(join(PAGES, '**/*.js.map'));
  assert.ok(maps.length > 0, 'The pages have no source maps to look into');
  const sources = maps.flatMap((path) => (JSON.parse(readFileSync(path, 'utf8')) as { sources: string[] }).sources);
  return [...sources, ...globSync('**/*', { cwd: PAGES })].filter((path) => path.includes('playground'));
}

async function sweep(browser: Browser, url: string, colorScheme: 'light' | 'dark') {
  const page = await browser.newPage({ colorScheme, viewport: { width: 1366, height: 768 } });
  page.setDefaultTimeout(PATIENCE_MS);
  const faults: string[] = [];
  let shown = 'the shell';
  let drawings = 0;
  // Blames whatever is shown at the moment the fault arrives, which is why draw sets the name
  // before it clicks.
  const note = (fault: string) => faults.push(`${shown}, ${colorScheme}: ${fault.slice(0, 300)}`);
  // Requests under way. Each has to leave again, finished or failed, or draw would wait until its
  // time is up.
  const loading = new Set<unknown>();
  page.on('pageerror', (error) => note(error.message));
  page.on('console', (message) => message.type() === 'error' && note(message.text()));
  page.on('request', (request) => {
    if (!request.url().startsWith(url) && !/^(data|blob):/.test(request.url())) note(`asks for ${request.url()}`);
    loading.add(request);
  });
  page.on('requestfinished', (request) => loading.delete(request));
  page.on('requestfailed', (request) => loading.delete(request));

  const draw = async (buttons: string, index: number, entryName = '') => {
    const name = await page.locator(buttons).nth(index).innerText();
    shown = `${entryName} ${name.split('\n')[0]}`.trim();
    const stage = await choose(page, buttons, index);
    // What is loaded on first use may still fail, and is blamed on the entry that asked for it.
    const end = Date.now() + PATIENCE_MS;
    // At least one frame passes before the first look at the requests, so that those a fresh
    // drawing starts can be counted.
    do await page.evaluate(() => new Promise(requestAnimationFrame));
    while (loading.size > 0 && Date.now() < end);
    if (stage.isEmpty) note('draws nothing');
    if (stage.isDark !== (colorScheme === 'dark')) note('has the other colour scheme');
    drawings += 1;
    return shown;
  };
  await page.goto(`${url}playground.html`);
  await page.getByRole('tab', { name: colorScheme }).click();
  const entryCount = await page.locator(ENTRY_BUTTONS).count();
  for (let entry = 0; entry < entryCount; entry++) {
    const name = await draw(ENTRY_BUTTONS, entry);
    // Counted once the entry is drawn. The index is then applied to all buttons there, so those
    // with aria-pressed must come first. An entry is a drawing of its own: 3 entries with 2
    // variants each make 3 + 6 = 9.
    const variantCount = await page.locator(`${VARIANT_BUTTONS}[aria-pressed]`).count();
    for (let variant = 0; variant < variantCount; variant++) await draw(VARIANT_BUTTONS, variant, name);
  }
  return { faults, summary: `${colorScheme}: ${entryCount} entries, ${drawings} drawings` };
}

/** Presses a button of the shell, and waits until the stage has drawn anew. */
async function choose(page: Page, buttons: string, index: number) {
  // Marking the old stage and clicking happen in one evaluation, so no drawing can slip in
  // between. The wait below looks for a stage without the mark, and so relies on each choice
  // putting a new element in place. Before the first choice there may be no frame to mark.
  await page.evaluate(
    ([selector, at]) => {
      document.querySelector('iframe')?.contentDocument?.querySelector('[data-stage]')?.setAttribute('data-seen', '');
      document.querySelectorAll<HTMLElement>(selector)[at]!.click();
    },
    [buttons, index] as const,
  );
  // Returning undefined makes Playwright ask again, so what comes out is always the object. A
  // dialog may be drawn outside the stage, and an empty stage beside one is therefore not empty.
  const drawn = await page.waitForFunction(() => {
    const frame = document.querySelector('iframe')?.contentDocument;
    const stage = frame?.querySelector('[data-stage]:not([data-seen])');
    if (!frame || !stage) return undefined;
    const isEmpty = !stage.hasChildNodes() && !frame.querySelector('[role=dialog], [role=alertdialog]');
    return { isEmpty, isDark: frame.documentElement.classList.contains('dark') };
  });
  return (await drawn.jsonValue())!;
}
