/*
 * Measures how smoothly a board of a thousand tiles drags and scrolls, first at rest and then
 * while agents receive long answers. Both states go through the same steps: watchFrames starts a
 * recorder in the page, performs the action and sums up the gaps between frames. The home is
 * seeded before the application starts, and the agents start only after the resting figures are
 * taken, so that these remain a baseline.
 */
import { startApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import type { Page } from 'playwright-core';
import { median } from '../lib/measuring/median.ts';

const TILES = 1000;
const AGENTS = 5;
const LONG_FRAME_MS = 50;
const ENDLESS_ANSWER = { text: 'The **sum** counted paid items too.\n\n'.repeat(5000), pace: 15 };

/**
 * The recorder runs for as long as window.gaps is still its own array. Replacing or clearing that
 * variable stops it, so an old recorder can't write into a new recording. The outer braces keep
 * the constants local, so the text can be evaluated again in the same page.
 */
const RECORD_FRAMES = `{
  const gaps = (window.gaps = []);
  let before = performance.now();
  requestAnimationFrame(function note() {
    gaps.push(performance.now() - before);
    before = performance.now();
    if (window.gaps === gaps) requestAnimationFrame(note);
  });
}`;

/** Half a tile in each frame, in the longest column. */
const SCROLL = `(async () => {
  const lists = [...document.querySelectorAll('section [tabindex]:has(article)')];
  const [list] = lists.sort((a, b) => b.scrollHeight - a.scrollHeight);
  for (let step = 0; step < 180; step++) {
    list.scrollTop += 52;
    await new Promise(requestAnimationFrame);
  }
})()`;

async function watchFrames(page: Page, act: () => Promise<unknown>): Promise<string> {
  await page.evaluate(RECORD_FRAMES);
  await act();
  // Hands over the gaps and clears the variable in one step. The first element is read before the
  // second clears it, and the clearing ends the recorder.
  const gaps = await page.evaluate<number[]>('[window.gaps, (window.gaps = undefined)][0]');
  const long = gaps.filter((gap) => gap > LONG_FRAME_MS).length;
  const spread = `the median ${median(gaps).toFixed(0)} ms, the longest ${Math.max(...gaps).toFixed(0)} ms`;
  return `${long} of ${gaps.length} frames over ${LONG_FRAME_MS} ms, ${spread}`;
}

async function watchDrag(page: Page): Promise<string> {
  const tile = (await page.locator('article').first().boundingBox())!;
  const goal = (await page.locator('section[aria-label=Done]').boundingBox())!;
  // The pointer is brought to the tile before the recording begins, so only the drag itself is
  // counted.
  await page.mouse.move(tile.x + 30, tile.y + 20);
  return watchFrames(page, async () => {
    await page.mouse.down();
    await page.mouse.move(goal.x + goal.width / 2, goal.y + goal.height / 2, { steps: 90 });
    // Without this check, a press that failed to lift a tile would pass for a very smooth drag.
    if (!(await page.evaluate('!!document.querySelector("[data-drop-target]")'))) throw new Error('No tile was lifted');
    await page.mouse.up();
    // The frames after the drop belong to the recording too, since the board still has to settle
    // the tile.
    await page.waitForTimeout(500);
  });
}

async function startAgents(page: Page): Promise<void> {
  // Builds the call as source text, so the arguments must survive JSON. A name of "Agent 1"
  // arrives as desktopAPI.createSession(...["the id",{"name":"Agent 1"}]).
  const call = <T>(method: string, ...args: unknown[]) =>
    page.evaluate<T>(`desktopAPI.${method}(...${JSON.stringify(args)})`);
  const [workspace] = await call<{ id: string }[]>('getWorkspaces');
  for (let number = 1; number <= AGENTS; number++) {
    const { id } = await call<{ id: string }>('createSession', workspace!.id, { name: `Agent ${number}` });
    await call('sendMessage', id, 'Keep writing');
  }
}

/** Scrolling and dragging on a full board: at rest, which is the baseline, and while agents write. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  const model = await startFakeAnthropic(({ body }) =>
    (body.tools as unknown[] | undefined)?.length ? ENDLESS_ANSWER : { text: 'A title' },
  );
  await seedConnection(home, model.url);
  seedUsedHome(home, { chats: TILES, longChats: [] });
  const application = await startApplication(home);
  try {
    const page = await application.window();
    await page.getByRole('navigation').waitFor();
    // The value is stored first and the page loaded again, so that the page starts with it.
    await page.evaluate(`localStorage.setItem('velto-experience-level', '400')`);
    await page.reload();
    await page.getByRole('navigation').getByText('Tasks', { exact: true }).click();
    await page.locator('article').first().waitFor();
    const measure = async (state: string) => {
      // Leaves time for earlier work to die down before the first frame is recorded.
      await page.waitForTimeout(1500);
      return [
        `dragging among ${TILES} tiles ${state}: ${await watchDrag(page)}`,
        `scrolling ${state}: ${await watchFrames(page, () => page.evaluate(SCROLL))}`,
      ];
    };
    const atRest = await measure('at rest');
    // The first scrolling left the longest list further down. Both measurements have to start from
    // the top to be comparable.
    await page.evaluate(`document.querySelectorAll('section [tabindex]').forEach((list) => (list.scrollTop = 0))`);
    await startAgents(page);
    const countWriters = () =>
      model.requests.filter(({ body }) => (body.tools as unknown[] | undefined)?.length).length;
    // Requests for titles carry no tools and don't count. The second measurement begins only once
    // at least five answers have been asked for.
    while (countWriters() < AGENTS) await page.waitForTimeout(100);
    return [...atRest, ...(await measure(`with ${AGENTS} agents at work`))];
  } finally {
    await application.quit();
    await model.close();
    home.dispose();
  }
}
