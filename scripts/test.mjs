// Everything that has to hold: checks, unit tests, then the application in a real browser.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { ensureBrowser } from './lib/browser.mjs';
import { ensurePackages, projectEnv, projectNode, root } from './lib/packages.mjs';
import { ensurePages } from './lib/pages.mjs';
import { runTests } from './lib/run-tests.mjs';
import { ensureSandbox } from './lib/sandbox.mjs';

const start = (node, script, env) => once(spawn(node, [script], { cwd: root, env, stdio: 'inherit' }), 'exit');

const installed = start(process.execPath, 'scripts/lib/install-programs.mjs', process.env);
ensurePackages();
await installed;
ensureSandbox();
const env = projectEnv({ VELTO_BROWSER: ensureBrowser() });

const checked = start(projectNode(), 'scripts/check.mjs', env);
ensurePages();
// These load what was built with the pages.
const compiled = start(projectNode(), 'scripts/lib/compile-programs.ts', env);
const [[checkStatus]] = await Promise.all([checked, compiled]);
const { passed, skipped, failures, secondTries } = runTests(env);
if (checkStatus !== 0) failures.unshift('npm run check');

/** At the very end, where it is found without reading thousands of lines. */
function list(title, entries) {
  if (entries.length) console.log(`\n${title}\n${entries.map((entry) => `- ${entry}`).join('\n')}`);
}

list('Passed only when tried again:', secondTries);
list('Failed:', failures);
console.log(`\n${passed} passed, ${failures.length} failed${skipped ? `, ${skipped} skipped` : ''}`);
process.exit(failures.length || !passed ? 1 : 0);
