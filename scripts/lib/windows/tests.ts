import assert from 'node:assert/strict';
import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { NODE, type WindowsComputer } from './computer.ts';

const TESTS = ['packages/server-core', 'secret-places'];
const LONGEST_MS = 90 * 60_000;

/** What a test fails for that Windows can, by what it says or by its name. */
const LACKS: readonly [lack: string, RegExp][] = [
  ['makes no links', /wine makes no links/],
  ['has no git', /spawn(?:Sync)? git ENOENT/],
  ['ends its shell with another code where a program is missing', /Can't recognize/],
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
export function runTests(computer: WindowsComputer): string[] {
  const results = runAll(computer);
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

function runAll({ env, project }: WindowsComputer): Result[] {
  const config = ['--config', 'scripts/lib/windows/vitest.config.mjs', '--project', 'node'];
  const [wine, node] = NODE;
  const file = join(project, 'test-results.jsonl');
  rmSync(file, { force: true });
  const options = { cwd: project, env, stdio: 'ignore', timeout: LONGEST_MS } as const;
  spawnSync(wine, [node, 'node_modules/vitest/vitest.mjs', 'run', ...config, ...TESTS], options);
  const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
  const results = lines.map((line) => JSON.parse(line) as Result);
  if (results.at(-1)?.kind === 'end') return results;
  // What it has started goes on without it.
  execFileSync('wineserver', ['-k'], { env });
  throw new Error(`The tests came to no end after ${results.length} of them`);
}
