/*
 * Compares how long the server takes to start on an empty home and on one filled with schedules
 * and flows. Each home is first started once without being counted, which also tells where the
 * workspace lies that fill then writes to. After that the two are started in turns, and the
 * medians of the rounds make the one line of the result.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Workspace } from '@velto/shared/config/types';
import { startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { median } from '../lib/measuring/median.ts';

const AUTOMATIONS = 50;
const FLOWS = 200;
const ROUNDS = 5;

/** The server's start with many automations and flows, against one with none. */
export default async function run(): Promise<string[]> {
  const [empty, full] = [makeTestHome(), makeTestHome()];
  try {
    await timeStart(empty);
    // The files are written after timeStart has stopped its server, so the next start is the first
    // to meet them.
    fill((await timeStart(full)).root);
    const rounds = [];
    for (let round = 0; round < ROUNDS; round++) rounds.push([await timeStart(empty), await timeStart(full)] as const);
    const without = median(rounds.map(([start]) => start.ms));
    const withMany = median(rounds.map(([, start]) => start.ms));
    const times = `${withMany.toFixed(0)} ms, ${without.toFixed(0)} ms without`;
    return [`start with ${AUTOMATIONS} automations and ${FLOWS} flows: ${times} (${(withMany / without).toFixed(2)}x)`];
  } finally {
    empty.dispose();
    full.dispose();
  }
}

/** Until the first answer to a client. */
async function timeStart(home: TestHome): Promise<{ ms: number; root: string }> {
  const start = performance.now();
  const server = await startTestServer(home);
  try {
    const client = await server.connect();
    const [workspace] = (await client.invoke('workspaces:get')) as Workspace[];
    client.destroy();
    // The time is taken before the finally block runs, so stopping the server is not part of it.
    return { ms: performance.now() - start, root: workspace!.rootPath };
  } finally {
    await server.stop();
  }
}

function fill(root: string): void {
  // The index serves as the minute, so the count must stay within 60. Schedule 7 is due at 03:07
  // on 29 February, which keeps the flows from running during nearly any measurement.
  const schedules = Array.from({ length: AUTOMATIONS }, (_, index) => ({
    id: `schedule-${index}`,
    cron: `${index} 3 29 2 *`,
    timezone: 'Europe/Budapest',
    actions: [{ type: 'flow', flow: `flow-${index}` }],
  }));
  writeFileSync(join(root, 'automations.json'), JSON.stringify({ automations: { SchedulerTick: schedules } }));
  // The schedules name the first 50 of these 200 flows; the other 150 are only there to be loaded.
  for (let index = 0; index < FLOWS; index++) {
    const folder = join(root, 'flows', `flow-${index}`);
    mkdirSync(folder, { recursive: true });
    const yaml = `id: flow-${index}\ntitle: Flow ${index}\nsteps:\n  - id: work\n    prompt: Sum it up\n`;
    writeFileSync(join(folder, 'flow.yaml'), yaml);
  }
}
