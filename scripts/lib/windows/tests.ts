/*
 * Runs a chosen part of the tests under wine and parts the failures that wine explains from the
 * others, which make it throw. Results arrive through a file of JSON lines that the run appends
 * to. When wine stops midway, the lines of finished files are kept and the run is started again,
 * until an "end" line appears or the starts are used up.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { openSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { endWine, NODE, startWine, type WindowsComputer } from './computer.ts';

const TESTS = ['packages/server-core', 'shared/src/config', 'permissions/gate', 'tool-gate'];
const MOST_STARTS = 4;
/**
 * Has to be longer than the longest gap between two results, or a slow run is taken for a
 * standstill.
 */
const STILL_MS = 15 * 60_000;

/** What a test fails for that Windows can, by what it says or by its name. */
const LACKS: readonly [lack: string, RegExp][] = [
  ['makes no links', /wine makes no links/],
  ['ends its shell with another code where a program is missing', /Can\\?'t recognize/],
  [
    'tells of no change below the folders in a watched one',
    /workspace-watch.*(?:shows what another program changes|sends the (?:list of )?sources)/,
  ],
];

interface Result {
  kind: 'passed' | 'failed' | 'file' | 'end';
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
  // A failure that fits several patterns is listed under each of them, so the names can outnumber
  // the failures.
  const explained = LACKS.flatMap(([lack, pattern]) => {
    const names = failures.filter(isFor(pattern)).map(({ name }) => `    ${name}`);
    return names.length > 0 ? [`  wine ${lack}:`, ...names] : [];
  });
  const passed = results.filter(({ kind }) => kind === 'passed').length;
  return [`engine tests: ${passed} passed, ${failures.length} failed`, ...explained];
}

/** wine's own server may crash in the middle, and its programs then stand still: the files that are left run anew. */
async function runAll(computer: WindowsComputer): Promise<Result[]> {
  const file = join(computer.project, 'test-results.jsonl');
  writeFileSync(file, '');
  for (let start = 1; start <= MOST_STARTS; start++) {
    // Ends what an earlier start left running, so that it adds no more lines to the file.
    endWine();
    // Goes on at the first of three: wine's server ends, the test run closes, or no result has
    // come for long.
    await Promise.race([startWine(), runRest(computer), standstill(file)]);
    const lines = readFileSync(file, 'utf8').split('\n');
    const results = lines.filter(Boolean).map((line) => JSON.parse(line) as Result);
    if (results.at(-1)?.kind === 'end') return results;
    const done = results.filter(({ kind }) => kind === 'file');
    console.log(`  wine came to a standstill after ${done.length} test files`);
    // Lines of a file that was cut short are dropped, because its tests run again and would count
    // twice. A test's name begins with its file's: "a.test.ts: adds" stays only if "a.test.ts" has
    // its own line.
    const ofDone = results.filter(({ name }) => done.some((whole) => name.startsWith(whole.name)));
    writeFileSync(file, ofDone.map((result) => `${JSON.stringify(result)}\n`).join(''));
  }
  throw new Error(`The tests came to no end, see test-output.txt in ${computer.project}`);
}

async function runRest({ env, project }: WindowsComputer): Promise<unknown> {
  const config = ['--config', 'scripts/lib/windows/vitest.config.mjs', '--project', 'node'];
  const [wine, node] = NODE;
  // Opened for appending, so that the output of earlier starts is kept.
  const output = openSync(join(project, 'test-output.txt'), 'a');
  const words = [node, 'node_modules/vitest/vitest.mjs', 'run', ...config, ...TESTS];
  return once(spawn(wine, words, { cwd: project, env, stdio: ['ignore', output, output] }), 'close');
}

/** Settles once no test has ended for long. */
async function standstill(file: string): Promise<void> {
  // Looks at the file's age only after each full wait: if the last result is then 5 minutes old,
  // it waits another 15. With ref false, a wait that lost the race does not keep the process
  // alive.
  do await wait(STILL_MS, undefined, { ref: false });
  while (Date.now() - statSync(file).mtimeMs < STILL_MS);
}
