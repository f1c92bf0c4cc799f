import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import { median } from '../lib/measuring/median.ts';
import { processorMsOf } from '../lib/measuring/process-family.ts';
import { type Running, startBareBrowser, startOurs } from '../lib/measuring/windows.ts';

const ROUNDS = 5;

type Measured = Record<'time' | 'processor', number>;

/** How long a person with many chats waits until they can type, against the browser alone with an empty page. */
export default async function run(): Promise<string[]> {
  return [await compareWith(1000), await compareWith(10_000)];
}

async function compareWith(chats: number): Promise<string> {
  const [ourHome, bareHome] = [makeTestHome(), makeTestHome()];
  const rounds: { own: Measured; bare: Measured }[] = [];
  try {
    await seedConnection(ourHome, 'http://127.0.0.1:9');
    seedUsedHome(ourHome, { chats });
    for (let round = 0; round <= ROUNDS; round++) {
      rounds.push({ bare: await measure(startBareBrowser, bareHome), own: await measure(startOurs, ourHome) });
    }
  } finally {
    ourHome.dispose();
    bareHome.dispose();
  }
  // The first only fills the caches.
  rounds.shift();
  const figure = (name: keyof Measured) => {
    const ratio = median(rounds.map(({ own, bare }) => own[name] / bare[name]));
    return `${median(rounds.map(({ own }) => own[name])).toFixed(0)} ms, ${ratio.toFixed(2)} times the bare browser`;
  };
  return `typeable with ${chats} chats: ${figure('time')}; processor time ${figure('processor')}`;
}

async function measure(start: (home: TestHome) => Promise<Running>, home: TestHome): Promise<Measured> {
  const began = performance.now();
  const program = await start(home);
  try {
    // A locator looks again only after up to half a second, and finding by role walks the whole page.
    await program.page.waitForFunction(`document.querySelector('textarea, [contenteditable=true], body > input')`);
    return { time: performance.now() - began, processor: processorMsOf(program.pid) };
  } finally {
    await program.quit();
  }
}
