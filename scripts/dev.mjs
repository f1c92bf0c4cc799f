/*
 * Prepares the packages and the browser, then hands the arguments to the development script.
 */
import { ensureBrowser } from './lib/browser.mjs';
import { ensurePackages, runNode } from './lib/packages.mjs';

ensurePackages();
runNode('scripts/lib/dev.ts', process.argv.slice(2), { VELTO_BROWSER: ensureBrowser() });
