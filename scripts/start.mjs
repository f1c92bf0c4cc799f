import { ensureBrowser } from './lib/browser.mjs';
import { ensurePackages, runNode } from './lib/packages.mjs';
import { ensurePages } from './lib/pages.mjs';

ensurePackages();
const browser = ensureBrowser();
ensurePages();
runNode('apps/desktop/src/main/index.js', process.argv.slice(2), { VELTO_BROWSER: browser });
