/*
 * Drives the whole application against two fake model servers, then measures what remains once its
 * helper processes are gone. The timers listed before the work are the baseline for those listed
 * after the rest. Faults are gathered rather than thrown one by one, so a single failure reports
 * them all together with the figures.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { startApplication, type TestApplication } from '@velto/test-kit/application';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { commandOf, helpersOf, leakedTimers, leftFiles, timersOf } from '../lib/day/leftovers.ts';
import { until, Work } from '../lib/day/work.ts';
import { workingModel } from '../lib/day/working-model.ts';
import { familyOf, megabytesOf } from '../lib/measuring/process-family.ts';

const TOOL_CALLS = 500;
/**
 * The limit itself is already too much: the check asks for less than 600.
 */
const MOST_MEGABYTES = 600;
/** The agents that were used last keep their process for a quarter of an hour. */
const REST_MS = 20 * 60_000;
const QUIT_MS = 5000;

const WITH_TIMER_PROBE = [
  process.execPath,
  '--import',
  join(import.meta.dirname, '../lib/day/timer-probe.js'),
  join(import.meta.dirname, '../../apps/desktop/src/main/index.js'),
];

/** Answers the programs that outlive it. */
async function quit(application: TestApplication): Promise<string[]> {
  // The family has to be read while the application runs, because its children can't be found
  // through its pid once it has ended.
  const family = familyOf(application.pid);
  await application.quit();
  await wait(QUIT_MS);
  return family.map(commandOf).filter(Boolean);
}

/** A day's work in the whole application, and what is left of it when the agents rest. Takes some twenty minutes. */
export default async function run(): Promise<string[]> {
  // Disposal runs in reverse order of adoption, also after an error: the application quits first,
  // then the models close, and the home they worked with goes last.
  await using owned = new AsyncDisposableStack();
  const home = owned.adopt(makeTestHome(), (made) => made.dispose());
  const claude = owned.adopt(await startFakeAnthropic(workingModel('claude')), (model) => model.close());
  const other = owned.adopt(await startFakeOpenAi(workingModel('coding agent')), (model) => model.close());
  await seedConnection(home, claude.url);
  await seedConnection(home, other.url, 'openai');
  // Both paths lie inside the home, so temporary files can be listed at the end and don't mix with
  // those of other programs.
  const env = { TMPDIR: join(home.path, 'tmp'), TIMER_PROBE_FILE: join(home.path, 'timers.json') };
  mkdirSync(env.TMPDIR);
  const application = owned.adopt(await startApplication(home, env, WITH_TIMER_PROBE), (started) => started.quit());
  const { pid } = application;

  const work = new Work(await application.window());
  await work.begin();
  const timersAtStart = await timersOf(pid, env.TIMER_PROBE_FILE);
  work.addSource();
  await work.createChats();
  const [calls] = await Promise.all([work.chat(), work.runScheduledFlow()]);
  await work.runCanvas();
  console.log(`  right after the work: ${megabytesOf(pid).toFixed(0)} MB; waiting for the agents to rest`);

  // The limit of 20 minutes leaves room beyond the quarter of an hour for which agents keep their
  // process. Measuring earlier would count helpers that are still meant to be there.
  await until('the agents to rest', () => helpersOf(pid).length === 0, REST_MS);
  const megabytes = megabytesOf(pid);
  const timers = await timersOf(pid, env.TIMER_PROBE_FILE);
  // The entries are evaluated from top to bottom: files are listed only after the application has
  // quit, and memory and timers were read before that.
  const faults = [
    ...(calls === TOOL_CALLS ? [] : [`${calls} tool calls instead of ${TOOL_CALLS}`]),
    ...(megabytes < MOST_MEGABYTES ? [] : [`${megabytes.toFixed(0)} MB at rest`]),
    ...leakedTimers(timersAtStart, timers).map((timer) => `timers left: ${timer}`),
    ...(await quit(application)).map((command) => `a process left: ${command}`),
    ...leftFiles(env.TMPDIR, home.configDir).map((file) => `a file left: ${file}`),
  ];
  const figures = `${megabytes.toFixed(0)} MB at rest, ${timers.length} timers (${timersAtStart.length} at the start)`;
  if (faults.length > 0) throw new Error([figures, ...faults].join('\n'));
  return [`${calls} tool calls, a scheduled flow and a canvas: ${figures}; no process or file left`];
}
