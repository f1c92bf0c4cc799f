/*
 * Measures a list of 10,000 chats: scrolling through it with the memory held before and after,
 * then the response to grouping, filtering, searching and choosing a label. The figures come from
 * inside the page, from an observer of input events and from the processor time of the page's
 * thread. Both are running totals that must be emptied before an action, or earlier work would be
 * added to it. The actions build on each other in one window, so their order matters.
 */
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import type { Page } from 'playwright-core';
import { startOurs } from '../lib/measuring/windows.ts';

/**
 * The run waits until the list is higher than 50 pixels for each chat, here 500,000, before it
 * measures anything.
 */
const CHATS = 10_000;

/** The browser's own figure for the slowest input since the last call: from the event to the next picture. */
const WATCH_INPUT = `window.slowest = 0;
  new PerformanceObserver((seen) => seen.getEntries().forEach(({ duration }) => (slowest = Math.max(slowest, duration))))
    .observe({ type: 'event', durationThreshold: 16 })`;
/**
 * The wait lets the observer's late entries arrive before the figure is handed over and set back
 * to zero. The observer reports nothing under 16 ms, so a quicker input reads as 0.
 */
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

/**
 * Gives 50 of the seeded chats a label through the client API, so that choosing a label later has
 * something to show. The ids have to match those the seeding makes.
 */
const LABEL_SOME = `Promise.all(Array.from({ length: 50 }, (_, age) =>
  desktopAPI.sessionCommand('260101-used-' + age, { type: 'setLabels', labels: ['priority'] })))`;

export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  try {
    await seedConnection(home, 'http://127.0.0.1:9');
    seedUsedHome(home, { chats: CHATS, longChats: [] });
    const program = await startOurs(home);
    try {
      // The older chats follow the newest.
      await program.page.waitForFunction(
        `document.querySelector('[data-slot=entity-list]')?.scrollHeight > ${CHATS * 50}`,
      );
      return [await measureScrolling(program.page), await measureAnswers(program.page)];
    } finally {
      await program.quit();
    }
  } finally {
    home.dispose();
  }
}

/** Gives the processor time of the page's thread since the last call, which a busy machine hardly changes. */
async function watchProcessor(page: Page): Promise<() => Promise<number>> {
  const browser = await page.context().newCDPSession(page);
  await browser.send('Performance.enable', { timeDomain: 'threadTicks' });
  let before = 0;
  return async () => {
    const { metrics } = await browser.send('Performance.getMetrics');
    // The browser's counter is in seconds and only grows. If it stands at 1.2 and later at 1.5,
    // the second call gives 300 and moves the mark to 1500.
    const spent = metrics.find(({ name }) => name === 'TaskDuration')!.value * 1000 - before;
    before += spent;
    return Math.round(spent);
  };
}

async function measureScrolling(page: Page): Promise<string> {
  const browser = await page.context().newCDPSession(page);
  const heapMb = async () => {
    // Garbage is collected first, so that the figure covers only what is still held.
    await browser.send('HeapProfiler.collectGarbage');
    return ((await browser.send('Runtime.getHeapUsage')).usedSize / 1e6).toFixed(0);
  };
  const before = await heapMb();
  const processorMs = await watchProcessor(page);
  const frames = await page.evaluate<number[]>(SCROLL_TO_END);
  const each = Math.round((await processorMs()) / frames.length);
  // The frames come back sorted by length, not in the order of scrolling. Of 200, index 100 serves
  // as the middle one and the last is the longest.
  const [middle, longest] = [frames[frames.length / 2]!.toFixed(0), frames.at(-1)!.toFixed(0)];
  return `scrolling through ${CHATS} chats: frames of ${middle} ms (processor ${each}), the longest ${longest} ms; heap ${before} MB, then ${await heapMb()} MB`;
}

async function measureAnswers(page: Page): Promise<string> {
  const click = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const processorMs = await watchProcessor(page);
  const time = async (act: () => Promise<void>) => {
    // Both readings are thrown away here: they only empty the totals. The reading after the action
    // waits 600 ms again, so the processor time also covers what the page does in that span.
    await page.evaluate(READ_INPUT);
    await processorMs();
    await act();
    return `${await page.evaluate<number>(READ_INPUT)} ms (processor ${await processorMs()})`;
  };
  await page.evaluate(WATCH_INPUT);
  // Finding a button by its role is work for the page too, so it is found first.
  const { x, y } = (await page.getByRole('button', { name: 'Status', exact: true }).boundingBox())!;
  const group = await time(() => page.mouse.click(x + 5, y + 5));
  await click('Filter chats');
  await page.getByRole('menu').getByRole('textbox').fill('done');
  const filter = await time(() => page.keyboard.press('Enter'));
  await page.keyboard.press('Escape');
  await click('Search chats');
  // The search is timed up to its first marked title, not by the slowest input, so the totals are
  // emptied by hand.
  await page.evaluate(READ_INPUT);
  await processorMs();
  // Start and end are both read from the page's own clock, which keeps the way to the driver and
  // back out of the difference.
  const began = await page.evaluate<number>('performance.now()');
  await page.keyboard.insertText('invoice');
  const shown = await page.waitForFunction(`document.querySelector('[role=option] mark') && performance.now()`);
  const search = Number(await shown.jsonValue()) - began;
  const titles = `${search.toFixed(0)} ms (processor ${await processorMs()})`;
  await page.keyboard.press('Escape');
  await page.evaluate(LABEL_SOME);
  const labels = page.locator('[data-sidebar-item="nav:labels"]');
  // Hovering scrolls the entry into view if need be, so the box is taken afterwards and its
  // position holds for the click.
  await labels.hover();
  const entry = (await labels.boundingBox())!;
  const label = await time(() => page.mouse.click(entry.x + 40, entry.y + 10));
  return `with ${CHATS} chats: grouping ${group}, filtering ${filter}, a label ${label}, first titles of a search ${titles}`;
}
