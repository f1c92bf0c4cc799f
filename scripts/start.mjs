import { ensureBrowser } from './lib/browser.mjs';
import { ensurePackages, runNode } from './lib/packages.mjs';
import { ensurePages } from './lib/pages.mjs';
import { ensureSandbox } from './lib/sandbox.mjs';

ensurePackages();
const browser = ensureBrowser();
ensureSandbox();
ensurePages();
runNode('apps/desktop/src/main/index.js', process.argv.slice(2), { VELTO_BROWSER: browser });
