import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, openSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { NODE, type WindowsComputer } from './computer.ts';

const TESTS = ['packages/server-core', 'shared/src/config', 'permissions/gate', 'tool-gate'];
const LONGEST_MS = 90 * 60_000;

/** What a test fails for that Windows can, by what it says or by its name. */
const LACKS: readonly [lack: string, RegExp][] = [
  ['makes no links', /wine makes no links/],
  ['ends its shell with another code where a program is missing', /Can\\?'t recognize/],
  [
    'tells of no change below the folders in a watched one',
    /workspace-watch.*(?:shows what another program changes|sends the list of sources once)/,
  ],
];

interface Result {
  kind: 'passed' | 'failed' | 'end';
  name: string;
  words: string;
}

/** Tells how many pass, and by name those that fail for what wine lacks. Throws when others fail. */
export async function runTests(computer: WindowsComputer): Promise<string[]> {
  const results = await runAll(computer);
  const failures = results.filter(({ kind }) => kind === 'failed');
  const isFor =
    (lack: RegExp) =>
    ({ name, words }: Result) =>
      lack.test(`${name}\n${words}`);
  const others = failures.filter((failure) => !LACKS.some(([, lack]) => isFor(lack)(failure)));
  assert.deepEqual(others, [], 'Tests fail for other reasons than what wine lacks');
  const explained = LACKS.flatMap(([lack, pattern]) => {
    const names = failures.filter(isFor(pattern)).map(({ name }) => `    ${name}`);
    return names.length > 0 ? [`  wine ${lack}:`, ...names] : [];
  });
  const passed = results.filter(({ kind }) => kind === 'passed').length;
  return [`engine tests: ${passed} passed, ${failures.length} failed`, ...explained];
}

async function runAll({ env, project }: WindowsComputer): Promise<Result[]> {
  const config = ['--config', 'scripts/lib/windows/vitest.config.mjs', '--project', 'node'];
  const [wine, node] = NODE;
  const file = join(project, 'test-results.jsonl');
  rmSync(file, { force: true });
  const output = openSync(join(project, 'test-output.txt'), 'w');
  const words = [node, 'node_modules/vitest/vitest.mjs', 'run', ...config, ...TESTS];
  const tests = spawn(wine, words, { cwd: project, env, stdio: ['ignore', output, output] });
  await Promise.race([once(tests, 'close'), wait(LONGEST_MS, undefined, { ref: false })]);
  const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
  const results = lines.map((line) => JSON.parse(line) as Result);
  if (results.at(-1)?.kind === 'end') return results;
  throw new Error(`The tests came to no end after ${results.length} of them, see test-output.txt in ${project}`);
}
