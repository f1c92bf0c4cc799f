/*
 * Compares the browser tool's snapshot and click with the same work done directly through the page
 * driver, on one page of links. Tool and driver share the pane that the first navigation opens, so
 * the driver is attached only after it. The medians of interleaved rounds are turned into lines
 * with a ratio, followed by the machine's load.
 */
import { loadavg } from 'node:os';
import { setTimeout as delay } from 'node:timers/promises';
import { createBrowserPaneFns } from '@velto/server-core/sessions/browser/pane-fns';
import { executeBrowserToolCommand } from '@velto/session-tools-core/browser/index';
import { startTestSite } from '@velto/test-kit/web/test-site';
import { attachDriver } from '../../apps/desktop/src/main/browser-panes/pane-driver.ts';
import { startPanes } from '../../apps/desktop/src/main/browser-panes/panes-fixture.ts';

const ROUNDS = 15;
/** The page goes on working after a click, and whoever came next would pay for it. */
const SETTLE_MS = 100;

type Work = () => Promise<unknown>;

/** In turns, so that both meet the same load. */
async function medians(...works: Work[]): Promise<number[]> {
  const times = works.map((): number[] => []);
  for (let round = 0; round < ROUNDS; round++) {
    for (const [index, work] of works.entries()) {
      const began = performance.now();
      await work();
      times[index]!.push(performance.now() - began);
      // The pause lies outside the measured span.
      await delay(SETTLE_MS);
    }
  }
  // With 15 rounds, 15 >> 1 is 7, the eighth of the sorted times and so the exact middle. An even
  // count would give the upper of the two middle ones.
  return times.map((all) => all.toSorted((a, b) => a - b)[ROUNDS >> 1]!);
}

export default async function run(): Promise<string[]> {
  // Disposes in reverse order, also after a failure: the panes close before the site they show.
  await using owned = new AsyncDisposableStack();
  const site = owned.adopt(await startTestSite(), ({ close }) => close());
  const { manager } = owned.adopt(await startPanes(), ({ close }) => close());
  const fns = createBrowserPaneFns(manager.panesOf({ sessionId: 'bench', workspaceId: null }), 'bench', () => {});
  const tool = (command: string) =>
    executeBrowserToolCommand({ command, fns, context: { getPermissionMode: () => 'ask' } });
  await tool(`navigate ${site.url}/links`);
  const { page } = await attachDriver(manager.byLastUse()[0]!);
  const rawSnapshot = () => page.accessibility.snapshot({ includeIframes: true });
  const link = (await rawSnapshot())!.children!.find(({ role }) => role === 'link')!;
  // The element is looked up anew for each click, and that lookup is part of the driver's time.
  const rawClick = async () => (await link.elementHandle())!.click();
  const [snapshot = 0, bareSnapshot = 0] = await medians(() => tool('snapshot'), rawSnapshot);
  // The click is timed at three depths: the whole tool command, the bare driver, and the pane
  // function without the command around it.
  const [click = 0, bareClick = 0, press = 0] = await medians(
    () => tool('click @e1'),
    rawClick,
    () => fns.click('@e1'),
  );
  const line = (name: string, ours: number, bare: number) =>
    `${name}: ${ours.toFixed(0)} ms, the driver alone ${bare.toFixed(0)} ms: ${(ours / bare).toFixed(2)}×`;
  return [
    line('snapshot of 1,000 links', snapshot, bareSnapshot),
    line('click', press, bareClick),
    line('click, with its checks and report', click, bareClick),
    line('both', snapshot + click, bareSnapshot + bareClick),
    `load ${loadavg()[0]!.toFixed(1)}`,
  ];
}
