import { setTimeout as wait } from 'node:timers/promises';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { processorMsOf } from '../lib/measuring/process-family.ts';
import { type Running, startBareBrowser, startOurs } from '../lib/measuring/windows.ts';

/** Programs tidy up their memory when they have just come to rest. */
const SETTLE_MS = 45_000;
const MEASURED_MS = 60_000;

/** What one open window costs while nobody does anything, against the browser alone in the same minute. */
export default async function run(): Promise<string[]> {
  const homes = [makeTestHome(), makeTestHome()] as const;
  const programs: Running[] = [];
  try {
    await seedConnection(homes[0], 'http://127.0.0.1:9');
    programs.push(await startOurs(homes[0]), await startBareBrowser(homes[1]));
    await programs[0]!.page.getByRole('textbox').first().waitFor();
    await wait(SETTLE_MS);
    const before = programs.map(({ pid }) => processorMsOf(pid));
    await wait(MEASURED_MS);
    const used = programs.map(({ pid }, index) => processorMsOf(pid) - before[index]!);
    const [own, bare] = used.map((ms) => `${ms} ms (${((ms / MEASURED_MS) * 100).toFixed(2)} %)`);
    return [`processor time in an idle minute: ${own}, the bare browser ${bare}`];
  } finally {
    await Promise.all(programs.map((program) => program.quit()));
    for (const home of homes) home.dispose();
  }
}
