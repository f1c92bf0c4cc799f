import { startApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/fake-anthropic-server';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import type { Page } from 'playwright-core';
import { median } from '../lib/median.ts';
import { speakAlone } from '../lib/speak-alone.ts';

const TURNS = 30;

/** How long a person waits for the first word in the window, against the agent's SDK used alone. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  let answers = 0;
  const model = await startFakeAnthropic(({ body }) => ({
    text: (body.tools as unknown[] | undefined)?.length ? `Answer ${++answers}.` : 'A title',
  }));
  await seedConnection(home, model.url);
  const application = await startApplication(home);
  try {
    const page = await application.window();
    const alone = speakAlone(home, model.url);
    const raw: number[] = [];
    const own: number[] = [];
    for (let turn = 0; turn <= TURNS; turn++) {
      const question = `question-${turn}.`;
      const start = performance.now();
      let first = 0;
      await alone.talk(question, () => {
        first ||= performance.now() - start;
      });
      raw.push(first);
      own.push(await firstTextInWindow(page, question));
    }
    alone.close();
    // The first turn of each starts the executable.
    const [ours, bare] = [median(own.slice(1)), median(raw.slice(1))];
    return [
      `first visible text of an answer (median of ${TURNS}): ${ours.toFixed(0)} ms, ${(ours - bare).toFixed(0)} ms more than the SDK alone (${bare.toFixed(0)} ms)`,
      `the same in a new session: ${own[0]!.toFixed(0)} ms, ${(own[0]! - raw[0]!).toFixed(0)} ms more than the SDK alone (${raw[0]!.toFixed(0)} ms)`,
    ];
  } finally {
    await application.quit();
    await model.close();
    home.dispose();
  }
}

/** Measured in the page itself, from the key press to the frame that shows the first word. */
async function firstTextInWindow(page: Page, question: string): Promise<number> {
  const composer = page.getByRole('textbox', { name: 'Message' });
  await composer.fill(question);
  // Old answers leave the page, so only a new number tells the new one.
  const measured = page.evaluate(async () => {
    const newest = () => [...(document.querySelector('main')?.textContent ?? '').matchAll(/Answer (\d+)/g)].at(-1)?.[1];
    const before = newest();
    const start = new Promise<number>((resolve) =>
      addEventListener('keydown', () => resolve(performance.now()), { capture: true, once: true }),
    );
    while (newest() === before) await new Promise((resolve) => requestAnimationFrame(resolve));
    return performance.now() - (await start);
  });
  await composer.press('Enter');
  const time = await measured;
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  return time;
}
