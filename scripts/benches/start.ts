import { setTimeout as wait } from 'node:timers/promises';
import { ON_CANVAS } from '@velto/test-kit/application';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { median } from '../lib/measuring/median.ts';
import { megabytesOf, processorMsOf } from '../lib/measuring/process-family.ts';
import { type Running, startBareBrowser, startOurs } from '../lib/measuring/windows.ts';

const ROUNDS = 3;
const SETTLE_MS = 3000;

interface Measured {
  start: number;
  /** Until the composer itself stands, and not the field that is there first. */
  composer: number;
  /** Used until then by all processes together. */
  processor: number;
  /** With one window and with three, all processes together. */
  megabytes: [one: number, three: number];
}

/**
 * What the application costs on top of the browser that draws its windows, with an empty page in each. Both start as on
 * any day but the first, with what they keep from earlier starts.
 */
export default async function run(): Promise<string[]> {
  const ours: Measured[] = [];
  const bare: Measured[] = [];
  const onCanvas: number[] = [];
  const [ourHome, bareHome] = [makeTestHome(), makeTestHome()];
  try {
    await seedConnection(ourHome, 'http://127.0.0.1:9');
    for (let round = 0; round <= ROUNDS; round++) {
      bare.push(await measure(startBareBrowser, bareHome, 'input'));
      ours.push(await measure(startOurs, ourHome, '#root [data-editor]'));
      onCanvas.push(await measureCanvasStart(ourHome));
    }
  } finally {
    ourHome.dispose();
    bareHome.dispose();
  }
  const [firstOwn, firstBare] = [ours.shift()!, bare.shift()!];
  const [canvas, shell] = [median(onCanvas.slice(1)), median(ours.map(({ composer }) => composer))];
  const row = (name: string, unit: string, pick: (measured: Measured) => number) => {
    const [own, raw] = [median(ours.map(pick)), median(bare.map(pick))];
    return `${name}: ${own.toFixed(0)} ${unit}, ${(own / raw).toFixed(1)} times the bare browser (${raw.toFixed(0)} ${unit})`;
  };
  return [
    row('start to a usable window', 'ms', ({ start }) => start),
    `start on the canvas: ${canvas.toFixed(0)} ms, ${(canvas / shell).toFixed(2)} times a start in the shell`,
    row('processor time until then', 'ms', ({ processor }) => processor),
    `the very first start: ${firstOwn.start.toFixed(0)} ms, ${(firstOwn.start / firstBare.start).toFixed(1)} times`,
    row('memory with one window', 'MB', ({ megabytes }) => megabytes[0]),
    row('memory with three windows', 'MB', ({ megabytes }) => megabytes[1]),
  ];
}

async function measureCanvasStart(home: TestHome): Promise<number> {
  const began = performance.now();
  const program = await startOurs(home, ON_CANVAS);
  try {
    await program.page.getByRole('toolbar', { name: 'Canvas' }).waitFor();
    return performance.now() - began;
  } finally {
    await program.quit();
  }
}

async function measure(
  startProgram: (home: TestHome) => Promise<Running>,
  home: TestHome,
  composer: string,
): Promise<Measured> {
  const began = performance.now();
  const program = await startProgram(home);
  try {
    await program.page.getByRole('textbox').first().waitFor();
    const start = performance.now() - began;
    const processor = processorMsOf(program.pid);
    await program.page.locator(composer).first().waitFor();
    const untilComposer = performance.now() - began;
    await wait(SETTLE_MS);
    const one = megabytesOf(program.pid);
    const added = [await program.openWindow(), await program.openWindow()];
    await wait(SETTLE_MS);
    const three = megabytesOf(program.pid);
    // The next start brings back the windows that are open at the end.
    for (const page of added) await page.close();
    return { start, composer: untilComposer, processor, megabytes: [one, three] };
  } finally {
    await program.quit();
  }
}
