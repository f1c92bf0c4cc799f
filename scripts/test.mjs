// Everything that has to hold: checks, unit tests, then the application in a real browser.
import { spawnSync } from 'node:child_process';
import { ensureBrowser } from './lib/browser.mjs';
import { ensurePackages, projectEnv, root } from './lib/packages.mjs';
import { ensurePages } from './lib/pages.mjs';
import { runTests } from './lib/run-tests.mjs';
import { ensureSandbox } from './lib/sandbox.mjs';

ensurePackages();
ensureSandbox();
const env = projectEnv({ VELTO_BROWSER: ensureBrowser() });

/** At the very end, where it is found without reading thousands of lines. */
function list(title, entries) {
  if (entries.length) console.log(`\n${title}\n${entries.map((entry) => `- ${entry}`).join('\n')}`);
}

const check = spawnSync('node scripts/check.mjs', { cwd: root, env, stdio: 'inherit', shell: true });
const runs = [runTests(['node', 'window', 'processes'], env)];
ensurePages();
runs.push(runTests(['application'], env));

const count = (name) => runs.reduce((sum, run) => sum + run[name], 0);
const failures = [...(check.status === 0 ? [] : ['npm run check']), ...runs.flatMap((run) => run.failures)];
list(
  'Passed only when tried again:',
  runs.flatMap((run) => run.secondTries),
);
list('Failed:', failures);
const skipped = count('skipped') ? `, ${count('skipped')} skipped` : '';
console.log(`\n${count('passed')} passed, ${failures.length} failed${skipped}`);
process.exit(failures.length || !count('passed') ? 1 : 0);
