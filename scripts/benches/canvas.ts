/*
 * Measures opening, panning, zooming and typing on a canvas of 300 answered blocks, and typing
 * again while four other blocks stream. The canvas is built through the client API before it is
 * opened. The steps share one view, so each starts from where the last one left it: zooming in is
 * what makes whole cards visible for the panning after it. The fake model answers with whatever
 * the variable answer holds at that moment, so short answers can fill the canvas and long ones
 * stream later.
 */
import { startApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import type { Page } from 'playwright-core';
import { median } from '../lib/measuring/median.ts';

const BLOCKS = 300;
const COLUMNS = 20;
const STREAMS = 4;
const LONG_FRAME_MS = 50;
const PARAGRAPH = 'The **sum** counted paid items too, and this is how it was mended.\n\n';

const IDS = Array.from({ length: BLOCKS }, (_, index) => `b${index}`);
/**
 * Lays the blocks out in 15 rows of 20, each row a chain from left to right. Block 45 stands in
 * column 5 of row 2, at x 2600 and y 840, with an edge from block 44; block 40 opens its row and
 * has none.
 */
const CANVAS = {
  blocks: IDS.map((id, index) => ({
    id,
    x: (index % COLUMNS) * 520,
    y: Math.floor(index / COLUMNS) * 420,
    prompt: `Step ${index}: find out what went wrong`,
    enabled: true,
    status: index === 0 ? 'idle' : 'done',
    createdAt: 1,
  })),
  edges: IDS.flatMap((to, index) => (index % COLUMNS === 0 ? [] : [{ from: IDS[index - 1], to }])),
};

/** Answers a way to call the client API on the canvas that it has filled. */
async function makeCanvas(page: Page) {
  const call = <T>(method: string, ...args: unknown[]) =>
    page.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify(args)})`);
  const [workspace] = await call<{ id: string }[]>('getWorkspaces');
  const [known] = await call<{ id: string }[]>('listAirCanvases', workspace!.id);
  // Uses the first canvas the workspace already has, and creates one only if there is none.
  const canvas = known ?? (await call<{ id: string }>('createAirCanvas', workspace!.id, 'Large'));
  const onCanvas = (method: string, ...args: unknown[]) => call(method, workspace!.id, canvas.id, ...args);
  const added = CANVAS.blocks.map((record) => ({ record }));
  await onCanvas('changeAirCanvas', {
    blocks: { added, removed: [], changed: [] },
    edges: { added: CANVAS.edges, removed: [] },
  });
  await onCanvas('runAirGroup', [IDS[0]]);
  // One answer is generated and then copied to the other 299 blocks, which spares a model request
  // for each.
  for (const id of IDS.slice(1)) await onCanvas('copyAirBlockOutput', IDS[0], id);
  return onCanvas;
}

async function timeToOpen(page: Page): Promise<number> {
  await page.getByRole('toolbar', { name: 'Canvas' }).or(page.getByRole('textbox')).first().waitFor();
  return page.evaluate(async () => {
    const start = performance.now();
    const modifier = navigator.userAgent.includes('Mac') ? { metaKey: true } : { ctrlKey: true };
    // The key is sent from within the page, so the driver's round trip is not part of the time.
    dispatchEvent(new KeyboardEvent('keydown', { key: 'e', code: 'KeyE', ...modifier }));
    while (!document.querySelector('.air-card')?.textContent) await new Promise(requestAnimationFrame);
    // A frame callback runs before the picture is painted; the timeout after it lets the painting
    // happen first.
    await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - start;
  });
}

/** One turn of the wheel in each frame. */
async function watchWheel(
  page: Page,
  wheel: { deltaX?: number; deltaY?: number; ctrlKey?: boolean },
  turns: number,
): Promise<string> {
  await page.waitForTimeout(1000);
  const gaps = await page.evaluate(
    async ({ init, count }) => {
      const found: number[] = [];
      const place = { bubbles: true, cancelable: true, view: window, clientX: 600, clientY: 300 };
      // Adding the last gap moves the start to the moment that gap ended, so no time is lost
      // between frames. From 1000, a frame noted at 1016 gives 16 and the next one counts from
      // 1016.
      for (let before = performance.now(); found.length < count; before += found.at(-1)!) {
        document.querySelector('.react-flow__pane')?.dispatchEvent(new WheelEvent('wheel', { ...place, ...init }));
        await new Promise(requestAnimationFrame);
        found.push(performance.now() - before);
      }
      return found;
    },
    { init: wheel, count: turns },
  );
  const long = gaps.filter((gap) => gap > LONG_FRAME_MS).length;
  const spread = `the median ${median(gaps).toFixed(0)} ms, the longest ${Math.max(...gaps).toFixed(0)} ms`;
  return `${long} of ${turns} frames over ${LONG_FRAME_MS} ms, ${spread}`;
}

/** From the key to the frame after it. */
async function timeKeys(page: Page): Promise<string> {
  const times: number[] = [];
  for (const key of 'The quick brown fox') {
    // The trailing 0 is the value of the script. Without it the result would be the promise, and
    // evaluate would wait for a key that is pressed only afterwards. The event's timeStamp and
    // performance.now share one clock.
    await page.evaluate(`window.drawn = new Promise((resolve) => addEventListener('keydown', ({ timeStamp }) =>
      requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp))), { once: true, capture: true })), 0`);
    await page.keyboard.type(key);
    // Waits for the promise, so the next key is not typed before this one's frame is done.
    times.push(await page.evaluate<number>('drawn'));
  }
  return `the median ${median(times).toFixed(0)} ms, the longest ${Math.max(...times).toFixed(0)} ms`;
}

/** Opening, panning, zooming and typing on a canvas full of answered blocks. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  let answer = { text: PARAGRAPH.repeat(3), pace: 0 };
  const model = await startFakeAnthropic(() => answer);
  await seedConnection(home, model.url);
  const application = await startApplication(home);
  try {
    const page = await application.window();
    await page.getByRole('textbox', { name: 'Message' }).waitFor();
    const onCanvas = await makeCanvas(page);
    const lines = [`opening ${BLOCKS} blocks: ${(await timeToOpen(page)).toFixed(0)} ms`];
    lines.push(`panning with all in view: ${await watchWheel(page, { deltaX: 2 }, 60)}`);
    lines.push(`zooming in: ${await watchWheel(page, { deltaY: -18, ctrlKey: true }, 60)}`);
    lines.push(`panning over whole cards: ${await watchWheel(page, { deltaX: 25 }, 60)}`);
    const inView = await page.locator('.air-card').evaluateAll((cards) => cards.map(({ dataset }) => dataset.dragId));
    // Starts a third of the way into the cards that are present. Of 12 cards, the fifth is typed
    // in and the sixth to ninth stream.
    const [typedIn, ...others] = inView.slice(Math.floor(inView.length / 3));
    // Dispatching the event directly spares the checks and pointer movement of a real click.
    await page.locator(`[data-drag-id="${typedIn}"] button[title="Edit"]`).dispatchEvent('click');
    await page.locator('#air .cm-content:focus').waitFor();
    lines.push(`a key press: ${await timeKeys(page)}`);
    // Replaces the answer for requests from now on; the blocks already filled keep their short
    // text.
    answer = { text: PARAGRAPH.repeat(600), pace: 15 };
    for (const id of others.slice(0, STREAMS)) await onCanvas('runAirBlock', id);
    // Filling the canvas already took one request, so the count must go past four before all the
    // streams are under way.
    while (model.requests.length <= STREAMS) await page.waitForTimeout(100);
    await page.waitForTimeout(1500);
    return [...lines, `a key press while ${STREAMS} blocks stream: ${await timeKeys(page)}`];
  } finally {
    await application.quit();
    await model.close();
    home.dispose();
  }
}
