import { ensureBrowser } from './lib/browser.mjs';
import { becomeProjectNode, ensurePackages, runNode } from './lib/packages.mjs';
import { arePagesCurrent, ensurePages, hasPages, renewBundles } from './lib/pages.mjs';
import { ensureSandbox } from './lib/sandbox.mjs';

ensurePackages();
const browser = { VELTO_BROWSER: ensureBrowser() };
ensureSandbox();
const words = process.argv.slice(2);

/** Mostly nothing has changed, and looking through all sources takes as long as the browser needs to start. */
async function startHere() {
  if (!hasPages() || !becomeProjectNode(browser)) return false;
  const { start } = await import('../apps/desktop/src/main/start.js');
  return start(words, arePagesCurrent);
}

if (await startHere()) {
  renewBundles();
} else {
  ensurePages();
  runNode('apps/desktop/src/main/index.js', words, browser);
}
