import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './packages.mjs';

/** Where a delivery hangs on the run, a file that failed may start anew. */
const TRIES = process.env['CI'] ? 3 : 1;

/** Runs all tests, and tells what they came to. */
export const runTests = (env) => tryFiles((files) => runOnce(files, env), TRIES);

/**
 * A test that builds on what the ones before it left can't be tried again by itself, since the try that failed has
 * changed that. So its whole file is, which begins in a new home.
 */
export function tryFiles(run, tries) {
  const results = new Map();
  const earlier = new Map();
  // None stands for all.
  let files = [];
  for (let left = tries; left > 0; left--) {
    for (const [file, result] of Object.entries(run(files))) results.set(file, result);
    const failed = [...results].filter(([, { failures }]) => failures.length);
    if (failed.length === 0 || left === 1) break;
    for (const [file, { failures }] of failed) {
      earlier.set(file, failures);
      results.delete(file);
    }
    // What belongs to no file can come from any.
    if (failed.every(([file]) => file)) files = failed.map(([file]) => file);
  }
  const all = [...results.values()];
  const passedLater = [...earlier].filter(([file]) => !results.get(file)?.failures.length);
  return {
    passed: all.reduce((sum, { passed }) => sum + passed, 0),
    skipped: all.reduce((sum, { skipped }) => sum + skipped, 0),
    failures: all.flatMap(({ failures }) => failures),
    secondTries: [...passedLater.flatMap(([, failures]) => failures), ...all.flatMap(({ secondTries }) => secondTries)],
  };
}

/** What each file came to; what belongs to none has an empty name. */
function runOnce(files, env) {
  const path = join(root, '.cache', 'tests.json');
  mkdirSync(join(root, '.cache'), { recursive: true });
  rmSync(path, { force: true });
  const reporters = '--reporter=default --reporter=./scripts/lib/test-report.mjs';
  const { status } = spawnSync(`vitest run ${files.join(' ')} ${reporters}`, {
    cwd: root,
    env: { ...env, VELTO_TEST_REPORT: path },
    stdio: 'inherit',
    shell: true,
  });
  let report = {};
  try {
    report = JSON.parse(readFileSync(path, 'utf8'));
  } catch {
    // The run died before it could report; its exit code counts below.
  }
  if (status === 0 || Object.values(report).some(({ failures }) => failures.length)) return report;
  const death = { passed: 0, skipped: 0, failures: ['The run died'], secondTries: [] };
  return { ...report, '': death };
}
