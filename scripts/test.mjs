// Everything that has to hold: checks, unit tests, then the application in a real browser.
import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { ensureBrowser } from './lib/browser.mjs';
import { ensurePackages, projectEnv, root } from './lib/packages.mjs';
import { ensurePages } from './lib/pages.mjs';
import { ensureSandbox } from './lib/sandbox.mjs';

ensurePackages();
ensureSandbox();
const env = projectEnv({ VELTO_BROWSER: ensureBrowser() });
const total = { passed: 0, failed: 0, skipped: 0 };

function run(command) {
  return spawnSync(command, { cwd: root, env, stdio: 'inherit', shell: true }).status === 0;
}

function vitest(...projects) {
  const report = join(root, '.cache', `tests-${projects[0]}.json`);
  mkdirSync(join(root, '.cache'), { recursive: true });
  rmSync(report, { force: true });
  const chosen = projects.map((name) => `--project ${name}`).join(' ');
  const fine = run(`vitest run ${chosen} --reporter=default --reporter=json --outputFile.json="${report}"`);
  let counts = { numPassedTests: 0, numFailedTests: 0, numPendingTests: 0 };
  try {
    counts = JSON.parse(readFileSync(report, 'utf8'));
  } catch {
    // The run died before it could report; its exit code counts below.
  }
  total.passed += counts.numPassedTests;
  total.skipped += counts.numPendingTests;
  // An error outside any test fails the run without failing a test.
  total.failed += counts.numFailedTests || (fine ? 0 : 1);
}

if (!run('node scripts/check.mjs')) total.failed += 1;
vitest('node', 'window', 'processes');
ensurePages();
vitest('application');

const skipped = total.skipped ? `, ${total.skipped} skipped` : '';
console.log(`\n${total.passed} passed, ${total.failed} failed${skipped}`);
process.exit(total.failed || !total.passed ? 1 : 0);
