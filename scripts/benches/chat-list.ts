import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import type { Page } from 'playwright-core';
import { startOurs } from '../lib/windows.ts';

const CHATS = 10_000;

/** The browser's own figure for the slowest input since the last call: from the event to the next picture. */
const WATCH_INPUT = `window.slowest = 0;
  new PerformanceObserver((seen) => seen.getEntries().forEach(({ duration }) => (slowest = Math.max(slowest, duration))))
    .observe({ type: 'event', durationThreshold: 16 })`;
const READ_INPUT = `new Promise((done) => setTimeout(() => { done(slowest); slowest = 0; }, 600))`;

/** Every frame brings a whole new screen of rows. */
const SCROLL_TO_END = `(async () => {
  const list = document.querySelector('[data-slot=entity-list]');
  const frames = [];
  for (let step = 1, last = performance.now(); step <= 200; step++) {
    list.scrollTop = (list.scrollHeight * step) / 200;
    await new Promise(requestAnimationFrame);
    frames.push(performance.now() - last);
    last = performance.now();
  }
  return frames.sort((a, b) => a - b);
})()`;

export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  try {
    await seedConnection(home, 'http://127.0.0.1:9');
    seedUsedHome(home, { chats: CHATS, longChats: [] });
    const program = await startOurs(home);
    try {
      await program.page.locator('[data-session-id]').first().waitFor();
      return [await measureScrolling(program.page), await measureAnswers(program.page)];
    } finally {
      await program.quit();
    }
  } finally {
    home.dispose();
  }
}

async function measureScrolling(page: Page): Promise<string> {
  const browser = await page.context().newCDPSession(page);
  const heapMb = async () => {
    await browser.send('HeapProfiler.collectGarbage');
    return ((await browser.send('Runtime.getHeapUsage')).usedSize / 1e6).toFixed(0);
  };
  const before = await heapMb();
  const frames = await page.evaluate<number[]>(SCROLL_TO_END);
  const [middle, longest] = [frames[frames.length / 2]!.toFixed(0), frames.at(-1)!.toFixed(0)];
  return `scrolling through ${CHATS} chats: frames of ${middle} ms, the longest ${longest} ms; heap ${before} MB, then ${await heapMb()} MB`;
}

async function measureAnswers(page: Page): Promise<string> {
  const click = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const time = async (act: () => Promise<void>) => {
    await page.evaluate(READ_INPUT);
    await act();
    return page.evaluate<number>(READ_INPUT);
  };
  await page.evaluate(WATCH_INPUT);
  const group = await time(() => click('Status'));
  await click('Filter chats');
  await page.getByRole('menu').getByRole('textbox').fill('done');
  const filter = await time(() => page.keyboard.press('Enter'));
  await page.keyboard.press('Escape');
  await click('Search chats');
  const began = await page.evaluate<number>('performance.now()');
  await page.keyboard.insertText('invoice');
  const shown = await page.waitForFunction(`document.querySelector('[role=option] mark') && performance.now()`);
  const search = Number(await shown.jsonValue()) - began;
  return `with ${CHATS} chats: grouping ${group} ms, filtering ${filter} ms, first titles of a search ${search.toFixed(0)} ms`;
}
