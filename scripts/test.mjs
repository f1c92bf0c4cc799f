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
const total = { passed: 0, failed: 0, skipped: 0, failures: [], secondTries: [] };

function run(command) {
  return spawnSync(command, { cwd: root, env, stdio: 'inherit', shell: true }).status === 0;
}

function vitest(...projects) {
  const file = join(root, '.cache', `tests-${projects[0]}.json`);
  mkdirSync(join(root, '.cache'), { recursive: true });
  rmSync(file, { force: true });
  env['VELTO_TEST_REPORT'] = file;
  const chosen = projects.map((name) => `--project ${name}`).join(' ');
  const fine = run(`vitest run ${chosen} --reporter=default --reporter=./scripts/lib/test-report.mjs`);
  let report = {
    passed: 0,
    failed: 0,
    skipped: 0,
    failures: [`${projects.join(', ')}: the run died`],
    secondTries: [],
  };
  try {
    report = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // The run died before it could report; its exit code counts below.
  }
  total.passed += report.passed;
  total.skipped += report.skipped;
  // An error outside any test fails the run without failing a test.
  total.failed += report.failed || (fine ? 0 : 1);
  total.failures.push(...report.failures);
  total.secondTries.push(...report.secondTries);
}

/** At the very end, where it is found without reading thousands of lines. */
function list(title, entries) {
  if (entries.length) console.log(`\n${title}\n${entries.map((entry) => `- ${entry}`).join('\n')}`);
}

if (!run('node scripts/check.mjs')) {
  total.failed += 1;
  total.failures.push('npm run check');
}
vitest('node', 'window', 'processes');
ensurePages();
vitest('application');

list('Passed only when tried again:', total.secondTries);
list('Failed:', total.failures);
const skipped = total.skipped ? `, ${total.skipped} skipped` : '';
console.log(`\n${total.passed} passed, ${total.failed} failed${skipped}`);
process.exit(total.failed || !total.passed ? 1 : 0);
