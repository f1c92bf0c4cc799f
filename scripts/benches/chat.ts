/*
 * Measures how long chats of several lengths take to open, how evenly a long answer is drawn, and
 * how soon a key press is followed by a frame while other chats stream. One seeded home, one fake
 * model server and one application window serve the whole run. The model's callback reads the
 * shared `answer` when a request arrives, so each part sets it before sending a message. The
 * clocks run inside the page, which keeps the trip between test process and browser out of the
 * figures.
 */
import { startApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import type { Page } from 'playwright-core';
import { median } from '../lib/measuring/median.ts';

const LENGTHS = [12, 400, 10_000];
const ROUNDS = 3;
const ANSWER_LENGTH = 50_000;
const LONG_FRAME_MS = 50;
const STREAMS = 4;
const END = 'That is all.';

/**
 * Whole lines are added until the length is reached, so the result can run over by part of the
 * last line.
 */
function repeated(line: (number: number) => string, length: number): string {
  let text = '';
  for (let number = 0; text.length < length; number++) text += line(number);
  return text;
}

const code = repeated(
  (n) => `const total${n} = items.filter((item) => item.count > ${n}).length;\n`,
  ANSWER_LENGTH / 2,
);
const rows = repeated(
  (n) => `| ${n} | The **invoice** export | \`step-${n}.ts\` | passes every test |\n`,
  ANSWER_LENGTH / 2,
);
const ANSWERS = {
  prose: repeated(
    (n) => `Paragraph ${n} says that the **sum** counted paid items too, and how it was mended.\n\n`,
    ANSWER_LENGTH,
  ),
  'one code block and one table': `\`\`\`ts\n${code}\`\`\`\n\n| No | What | Where | State |\n|---|---|---|---|\n${rows}\n`,
};

/** Opening long chats against a short one, and how smoothly a very long answer streams. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  let answer = '';
  // A request that brings tools gets the current answer. One without them gets a short title, so
  // the long text is not streamed for it too.
  const model = await startFakeAnthropic(({ body }) =>
    (body.tools as unknown[] | undefined)?.length ? { text: answer, pieceSize: 100, pace: 15 } : { text: 'A title' },
  );
  await seedConnection(home, model.url);
  // Each is opened once: the second time its messages are in the window.
  const lengths = [LENGTHS[0]!, ...Array.from({ length: ROUNDS }, () => LENGTHS).flat()];
  const { chatIds, longChatIds } = seedUsedHome(home, { chats: 1 + STREAMS, longChats: lengths });
  const application = await startApplication(home);
  try {
    const page = await application.window();
    await page.getByRole('textbox', { name: 'Message' }).waitFor();
    const times: number[] = [];
    for (const [index, id] of longChatIds.entries()) times.push(await timeToOpen(page, id, lengths[index]!));
    // Index 0 is dropped as a warm-up, which leaves indexes 1, 4 and 7 for the chats of 12
    // messages. Their median becomes the base of the ratios.
    const [short, ...long] = LENGTHS.map((length) => median(times.filter((_, at) => at > 0 && lengths[at] === length)));
    const lines = long.map((time, index) => {
      const ratio = `${(time / short!).toFixed(2)} times one of ${LENGTHS[0]} (${short!.toFixed(0)} ms)`;
      return `opening a chat of ${LENGTHS[index + 1]} messages: ${time.toFixed(0)} ms, ${ratio}`;
    });
    await timeToOpen(page, chatIds[0]!, 4);
    for (const [name, text] of Object.entries(ANSWERS)) {
      // The name in the ending keeps the second watch from stopping at once on the last words of
      // the first answer.
      answer = `${text}${END} (${name})`;
      lines.push(`streaming ${ANSWER_LENGTH} characters of ${name}: ${await watchFrames(page, `${END} (${name})`)}`);
    }
    answer = ANSWERS.prose;
    lines.push(`a key press while ${STREAMS} chats stream: ${await timeKeys(page, chatIds.slice(1))}`);
    return lines;
  } finally {
    // The application quits while its model server and its home still exist.
    await application.quit();
    await model.close();
    home.dispose();
  }
}

/** From the request to the frame after the last answer stands in the page. */
async function timeToOpen(page: Page, id: string, length: number): Promise<number> {
  await page.waitForTimeout(1500);
  return page.evaluate(
    async ({ route, last }) => {
      const start = performance.now();
      dispatchEvent(new CustomEvent('velto-agent-navigate', { detail: { route } }));
      const before = document.querySelector('[role=log]');
      // A new log element must have replaced the old one and must hold the last answer; for 12
      // messages that is `(answer 3)`.
      const isShown = (log = document.querySelector('[role=log]')) => log !== before && log?.textContent.includes(last);
      while (!isShown()) await new Promise((resolve) => requestAnimationFrame(resolve));
      // The loop ends inside a frame callback, before that frame is drawn. The timer lets the
      // drawing come first.
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - start;
    },
    { route: `allSessions/session/${id}`, last: `(answer ${length / 4})` },
  );
}

async function watchFrames(page: Page, end: string): Promise<string> {
  const composer = page.getByRole('textbox', { name: 'Message' });
  await composer.fill('Write it all');
  await composer.press('Enter');
  const frames = await page.evaluate(async (last) => {
    const gaps: number[] = [];
    const hasEnded = () => [...document.querySelectorAll('[data-message-id]')].at(-1)?.textContent.includes(last);
    // Looking for the ending reads the whole text of the last message, so it is done only at every
    // twentieth frame. Adding the gap moves `before` to the frame just seen: 1000 and a gap of 16
    // give 1016.
    for (let before = performance.now(); !(gaps.length % 20 === 0 && hasEnded()); before += gaps.at(-1)!) {
      await new Promise((resolve) => requestAnimationFrame(resolve));
      gaps.push(performance.now() - before);
    }
    return gaps;
  }, end);
  const long = frames.filter((gap) => gap > LONG_FRAME_MS).length;
  return `${long} of ${frames.length} frames over ${LONG_FRAME_MS} ms, the longest ${Math.max(...frames).toFixed(0)} ms`;
}

/** Each chat in a panel of its own; from the key to the frame after it. */
async function timeKeys(page: Page, chatIds: string[]): Promise<string> {
  const composers = page.getByRole('textbox', { name: 'Message' });
  // The panel that is already open holds the composer at index 0, so these chats begin at 1.
  for (const [index, id] of chatIds.entries()) {
    const detail = { route: `allSessions/session/${id}`, newPanel: true };
    await page.evaluate((asked) => dispatchEvent(new CustomEvent('velto-agent-navigate', { detail: asked })), detail);
    await composers.nth(index + 1).waitFor();
  }
  for (const index of chatIds.keys()) {
    await composers.nth(index + 1).fill('Write it all');
    await composers.nth(index + 1).press('Enter');
  }
  for (const index of chatIds.keys())
    await page
      .getByRole('log')
      .nth(index + 1)
      .getByText('Paragraph 1 says')
      .waitFor();
  // The handle leaves the array in the page, where the listener goes on filling it. A plain
  // evaluate would hand over a copy that is still empty.
  const delays = await page.evaluateHandle(() => {
    const noted: number[] = [];
    const note = ({ timeStamp }: Event) =>
      requestAnimationFrame(() => setTimeout(() => noted.push(performance.now() - timeStamp)));
    addEventListener('keydown', note, { capture: true });
    return noted;
  });
  // The keys go to whatever has the focus. The text has 19 characters, each with a key press of
  // its own.
  await page.keyboard.type('and then the import', { delay: 80 });
  const times = await delays.jsonValue();
  return `${median(times).toFixed(0)} ms, the slowest ${Math.max(...times).toFixed(0)} ms`;
}
