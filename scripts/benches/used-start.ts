/*
 * Measures how long a start takes until a typed key is kept, in homes with a thousand and with ten
 * thousand chats. KINDS tells for each way of starting how to launch it, where its DevTools port
 * file appears and which expression shows that the page is ready. Each round measures all three in
 * turn, and the application's figures are set against the bare browser of the same round.
 */
import { join } from 'node:path';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { seedUsedHome } from '@velto/test-kit/used-home';
import { firstKeptKey } from '../lib/measuring/first-kept-key.ts';
import { median } from '../lib/measuring/median.ts';
import { processorMsOf } from '../lib/measuring/process-family.ts';
import { startBareBrowser, startOurs } from '../lib/measuring/windows.ts';

const ROUNDS = 5;

const OWN = {
  portFile: '.velto/browser/app/DevToolsActivePort',
  isReady: `document.activeElement.closest('#root [data-editor]') !== null`,
};

const KINDS = {
  own: { ...OWN, start: (home: TestHome) => startOurs(home) },
  /** As people start it. */
  npm: { ...OWN, start: (home: TestHome) => startOurs(home, {}, ['npm', 'start']) },
  bare: {
    start: startBareBrowser,
    portFile: 'profile/DevToolsActivePort',
    isReady: 'document.activeElement.value?.length > 0',
  },
};

type Kind = keyof typeof KINDS;
type Measured = Record<'time' | 'processor', number>;

/** How long a person with many chats waits until they can type, against the browser alone with an empty page. */
export default async function run(): Promise<string[]> {
  return [await compareWith(1000), await compareWith(10_000)];
}

async function compareWith(chats: number): Promise<string> {
  // Both homes last through all rounds, so later starts find what earlier ones stored. The two
  // ways of starting the application share one home.
  const [ourHome, bareHome] = [makeTestHome(), makeTestHome()];
  const rounds: Record<Kind, Measured>[] = [];
  try {
    await seedConnection(ourHome, 'http://127.0.0.1:9');
    seedUsedHome(ourHome, { chats });
    for (let round = 0; round <= ROUNDS; round++) {
      rounds.push({
        bare: await measure('bare', bareHome),
        own: await measure('own', ourHome),
        npm: await measure('npm', ourHome),
      });
    }
  } finally {
    ourHome.dispose();
    bareHome.dispose();
  }
  // The first only fills the caches.
  rounds.shift();
  const figure = (kind: Kind, name: keyof Measured) => {
    // The median of the ratios, not the ratio of the medians: 300, 330 and 400 ms against 200, 300
    // and 200 give 1.50, where the medians alone would give 1.65. A slow moment that hits a whole
    // round thus largely cancels out.
    const ratio = median(rounds.map((round) => round[kind][name] / round.bare[name]));
    const value = median(rounds.map((round) => round[kind][name]));
    return `${value.toFixed(0)} ms, ${ratio.toFixed(2)} times the bare browser`;
  };
  const times = `${figure('own', 'time')}; from "npm start" ${figure('npm', 'time')}`;
  return `typeable with ${chats} chats: ${times}; processor time ${figure('own', 'processor')}`;
}

async function measure(kind: Kind, home: TestHome): Promise<Measured> {
  const { start, portFile, isReady } = KINDS[kind];
  const began = performance.now();
  // Not awaited yet: the watch for the first key has to run while the program is still starting.
  const starting = start(home);
  // The moment returned must be on the clock of performance.now, since the beginning is taken off
  // it.
  const time = (await firstKeptKey(join(home.path, portFile), isReady)) - began;
  const program = await starting;
  try {
    return { time, processor: processorMsOf(program.pid) };
  } finally {
    // Somebody's draft would be in the way of the next start's measurement.
    await program.page.keyboard.press('ControlOrMeta+a');
    // Deletes all that was selected, including the keys typed by the measurement, before the
    // program quits.
    await program.page.keyboard.press('Delete');
    await program.quit();
  }
}
