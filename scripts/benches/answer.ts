/*
 * Measures how long the first word of an answer takes to show in the application's window, beside
 * the same question put through a lone speaker, both against one local fake model. Each turn
 * yields a pair of times, and the pairs of one situation become one line of text through their
 * medians. The run goes from the first chat after the start to further new chats, then to many
 * turns in the last of them, and last to long seeded chats. The numbering of the fake answers is
 * shared by all turns, and it is how the window's newest answer is recognised.
 */
import { startApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import type { Page } from 'playwright-core';
import { median } from '../lib/measuring/median.ts';
import { speakAlone, type Speaker } from '../lib/measuring/speak-alone.ts';

const TURNS = 30;
const CHATS = 10;
/**
 * Lengths in messages. Each has to be divisible by four, because measureLongChat waits for the
 * text of answer length / 4.
 */
const LONG_CHATS = [400, 10_000];
const LONG_CHAT_TURNS = 10;
/** A fast typist. */
const KEY_MS = 80;

/** How long a person waits for the first word in the window, against the agent's SDK used alone. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  let answers = 0;
  // Only a request that carries tools gets a numbered answer; the rest get a title and leave the
  // counter alone. The number grows across all chats, so no two answers look the same to
  // firstTextInWindow.
  const model = await startFakeAnthropic(({ body }) => ({
    text: (body.tools as unknown[] | undefined)?.length ? `Answer ${++answers}.` : 'A title',
  }));
  await seedConnection(home, model.url);
  const { longChatIds } = seedUsedHome(home, { chats: 0, longChats: LONG_CHATS });
  const application = await startApplication(home);
  try {
    const page = await application.window();
    await page.getByRole('log').waitFor();
    await page.keyboard.press('ControlOrMeta+n');
    const first = await measureChat(page, home, model.url);
    const chats: Pair[] = [];
    for (let chat = 0; chat < CHATS; chat++) {
      await page.keyboard.press('ControlOrMeta+n');
      chats.push(await measureChat(page, home, model.url));
    }
    // One speaker serves all the following turns, so only its first turn bears the cost of
    // starting. New chats get a speaker of their own in measureChat, since there the start is part
    // of what is compared.
    const alone = speakAlone(home, model.url);
    const turns: Pair[] = [];
    // Runs 31 turns, for the first is cut off before the median of 30 is taken.
    for (let turn = 0; turn <= TURNS; turn++) turns.push(await measureTurn(page, alone));
    const inLongChats: string[] = [];
    for (const [index, length] of LONG_CHATS.entries()) {
      const pairs = await measureLongChat(page, alone, longChatIds[index]!, length);
      inLongChats.push(compare(`the same in a chat of ${length} messages (median of ${LONG_CHAT_TURNS})`, pairs));
    }
    alone.close();
    return [
      // The first turn of the SDK alone starts the executable.
      compare(`first visible text of an answer (median of ${TURNS})`, turns.slice(1)),
      ...inLongChats,
      compare(`the same for the first message of a new chat (median of ${CHATS})`, chats),
      compare('the same for the first message after the start', [first]),
    ];
  } finally {
    // The home goes last, since the application works in it until it has quit.
    await application.quit();
    await model.close();
    home.dispose();
  }
}

type Pair = [own: number, alone: number];

function compare(what: string, pairs: Pair[]): string {
  // Each side gets its own median, so the difference is one of medians, not the median of the
  // differences. Medians of 520 and 480 give "520 ms, 40 ms more than the SDK alone (480 ms)".
  const [own, alone] = [median(pairs.map((pair) => pair[0])), median(pairs.map((pair) => pair[1]))];
  const difference = own - alone;
  const words = `${Math.abs(difference).toFixed(0)} ms ${difference < 0 ? 'less' : 'more'}`;
  return `${what}: ${own.toFixed(0)} ms, ${words} than the SDK alone (${alone.toFixed(0)} ms)`;
}

async function measureChat(page: Page, home: TestHome, modelUrl: string): Promise<Pair> {
  const alone = speakAlone(home, modelUrl);
  const pair = await measureTurn(page, alone);
  alone.close();
  return pair;
}

async function measureLongChat(page: Page, alone: Speaker, id: string, length: number): Promise<Pair[]> {
  const detail = { route: `allSessions/session/${id}` };
  await page.evaluate((asked) => dispatchEvent(new CustomEvent('velto-agent-navigate', { detail: asked })), detail);
  // The chat counts as open once its seeded text is there: "(answer 100)" for 400 messages,
  // "(answer 2500)" for 10,000.
  await page.getByText(`(answer ${length / 4})`).waitFor();
  const pairs: Pair[] = [];
  for (let turn = 0; turn <= LONG_CHAT_TURNS; turn++) pairs.push(await measureTurn(page, alone));
  // The first one starts the chat's agent.
  return pairs.slice(1);
}

async function measureTurn(page: Page, alone: Speaker): Promise<Pair> {
  const start = performance.now();
  let first = 0;
  await alone.talk('question', () => {
    // The callback may come more than once; only the first time is kept.
    first ||= performance.now() - start;
  });
  // The window's turn begins after the speaker's has ended, so the two never compete for the
  // machine.
  return [await firstTextInWindow(page), first];
}

/** Measured in the page itself, from the key press to the frame that shows the first word. */
async function firstTextInWindow(page: Page): Promise<number> {
  const composer = page.getByRole('textbox', { name: 'Message' });
  await composer.pressSequentially('question', { delay: KEY_MS });
  // Old answers leave the page, so only a new number tells the new one.
  const measured = page.evaluate(async () => {
    // Takes the last number in the page's text, or undefined while a chat has no answer yet. Any
    // change from the value before ends the wait.
    const newest = () => [...(document.querySelector('main')?.textContent ?? '').matchAll(/Answer (\d+)/g)].at(-1)?.[1];
    const before = newest();
    // Listening in the capture phase of the window gives the time before the page's own handlers
    // have done any work.
    const start = new Promise<number>((resolve) =>
      addEventListener('keydown', () => resolve(performance.now()), { capture: true, once: true }),
    );
    while (newest() === before) await new Promise((resolve) => requestAnimationFrame(resolve));
    return performance.now() - (await start);
  });
  // The script above has been sent but not awaited: it has to be listening before this key
  // arrives, and it can't finish until after it.
  await composer.press('Enter');
  const time = await measured;
  // The next turn must not begin while this answer is still being written.
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  return time;
}
