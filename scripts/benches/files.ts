/*
 * Fills 500 chats with 40 files each and measures the dialog that shows them: the time to its
 * first content, the frames while each of three views is scrolled, and the heap before, during and
 * after. Everything happens in one window, and the order matters, since the middle heap reading is
 * taken after all three views were used and the last one after the dialog is gone.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import type { Page } from 'playwright-core';
import { startOurs } from '../lib/measuring/windows.ts';

const CHATS = 500;
const FILES_PER_CHAT = 40;
const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/**
 * Playwright evaluates the string as an expression and waits for its promise. The clock thus runs
 * in the page, from the click until the awaited element is found.
 */
const OPEN = `(async () => {
  const began = performance.now();
  document.querySelector('button[aria-label=Files]').click();
  while (!document.querySelector('[data-slot=files] [data-no-dnd]')) await new Promise(requestAnimationFrame);
  return performance.now() - began;
})()`;

/** As fast as a wheel that is flung. */
const SCROLL = `(async () => {
  const list = document.querySelector('[data-slot=files]');
  const frames = [];
  for (let step = 0, last = performance.now(); step < 120; step++) {
    list.scrollTop += 200;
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
    const { workspaceRoot, chatIds } = seedUsedHome(home, { chats: CHATS, longChats: [] });
    for (const id of chatIds) {
      for (let index = 0; index < FILES_PER_CHAT; index++) {
        // Odd indexes end in `png` and even ones in `txt`, 20 of each for a chat, all with the
        // same bytes.
        writeFileSync(join(workspaceRoot, 'sessions', id, `${index}.${index % 2 ? 'png' : 'txt'}`), PICTURE);
      }
    }
    const program = await startOurs(home);
    // The program quits before the home is removed, also when the measurement fails.
    return await measure(program.page).finally(() => program.quit());
  } finally {
    home.dispose();
  }
}

async function measure(page: Page): Promise<string[]> {
  const click = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: true }).click();
  const browser = await page.context().newCDPSession(page);
  const heapMb = async () => {
    // Collecting first makes the readings compare what is still held, not what merely waits to be
    // freed.
    await browser.send('HeapProfiler.collectGarbage');
    return ((await browser.send('Runtime.getHeapUsage')).usedSize / 1e6).toFixed(0);
  };
  await page.locator('[data-session-id]').first().waitFor();
  const before = await heapMb();
  const lines = [
    `${CHATS * FILES_PER_CHAT} files: first screen after ${(await page.evaluate<number>(OPEN)).toFixed(0)} ms`,
  ];
  for (const view of ['Table', 'List', 'Grid']) {
    await click(view);
    // The 120 times come back ascending, so index 60 serves as the median and the last one is the
    // longest.
    const frames = await page.evaluate<number[]>(SCROLL);
    lines.push(
      `${view}: frames of ${frames[frames.length / 2]!.toFixed(0)} ms, the longest ${frames.at(-1)!.toFixed(0)} ms`,
    );
  }
  const open = await heapMb();
  await click('Close');
  // The dialog must have left the page, or its elements would still count in the last heap
  // reading.
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  return [...lines, `heap ${before} MB, open ${open} MB, closed ${await heapMb()} MB`];
}
