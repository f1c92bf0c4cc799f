import { setImmediate as nextTurn } from 'node:timers/promises';
import { ensureBrowser } from './lib/browser.mjs';
import { ensurePackages, runNode } from './lib/packages.mjs';
import { arePagesCurrent, ensureMainBundle, ensurePages, hasPages } from './lib/pages.mjs';
import { ensureSandbox } from './lib/sandbox.mjs';

ensurePackages();
const browser = ensureBrowser();
ensureSandbox();
const start = () => runNode('apps/desktop/src/main/index.js', process.argv.slice(2), { VELTO_BROWSER: browser });

// Mostly nothing has changed, and looking through all sources takes longer than the application needs for its browser.
const end = hasPages() ? start() : undefined;
if (!end || !arePagesCurrent()) {
  // It may have handed over to one that runs already, and we end with it.
  await nextTurn();
  await end?.();
  ensurePages();
  start();
} else {
  // For the next time: without it this start took its modules one by one.
  ensureMainBundle();
}
