/*
 * Starts a worker process again and again on the same runs, kills it at random moments and
 * compares the final result with that of an undisturbed run. The worker reports on its standard
 * output, one line for each event, and live turns these lines into a result, a kill or an error.
 * All lives share one home, which is how a run goes on after a kill.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { makeTestHome } from '@velto/test-kit/test-home';

const WORKER = join(import.meta.dirname, '../lib/programs/work-on-runs.ts');

export default async function run(): Promise<string[]> {
  const rounds = await killRuns(50, 8);
  return [
    `50 kills in ${rounds} runs of a flow and a task: no finished step ran twice, and every result was that of an undisturbed run`,
  ];
}

/** Gives the number of runs that it took. Throws when a finished step runs again, or a result differs. */
export async function killRuns(kills: number, mostStepsPerLife: number): Promise<number> {
  const home = makeTestHome();
  try {
    const expected = await live(home.env, 'undisturbed', Infinity);
    if (!expected?.startsWith('["completed","completed"')) throw new Error(`Undisturbed, the runs gave ${expected}`);
    let rounds = 0;
    for (let left = kills; ; left--) {
      const result = await live(
        home.env,
        `run-${rounds}`,
        left > 0 ? Math.ceil(Math.random() * mostStepsPerLife) : Infinity,
      );
      // Killed: the next life gets the same run and one kill fewer is left.
      if (result === undefined) continue;
      if (result !== expected) throw new Error(`The runs gave ${result} instead of ${expected}`);
      rounds++;
      // A run that came through before its kill doesn't count as one: the increment here cancels
      // the loop's decrement, and a new run begins. Once no kills are left, the last life has no
      // limit and its result ends the loop.
      if (left++ <= 0) return rounds;
    }
  } finally {
    home.dispose();
  }
}

/** One life of the process, which ends shortly after so many steps began. Gives the result if the runs came to one. */
async function live(env: NodeJS.ProcessEnv, runId: string, steps: number): Promise<string | undefined> {
  const child = spawn(process.execPath, [WORKER, runId], { env, stdio: ['ignore', 'pipe', 'inherit'] });
  // Listened for from the start, since the exit could otherwise pass unnoticed while the output is
  // read.
  const exited = once(child, 'exit');
  const finished = new Set<string>();
  let begun = 0;
  try {
    for await (const line of createInterface({ input: child.stdout })) {
      const [, kind, text = ''] = /^(\w+) (.*)$/.exec(line) ?? [];
      if (kind === 'result') return text;
      if (kind === 'finished') finished.add(text);
      if (kind !== 'asked') continue;
      if (finished.has(text)) throw new Error(`${text} had finished, and ran again`);
      // The delay of up to 40 ms lets the kill fall within the step or after it. With Infinity
      // this never happens.
      if (++begun === steps) setTimeout(() => child.kill('SIGKILL'), Math.random() * 40);
    }
    if (!child.killed) throw new Error('The process ended by itself');
    return undefined;
  } finally {
    child.kill('SIGKILL');
    // The next life must not start on the same home while this one is still running.
    await exited;
  }
}
