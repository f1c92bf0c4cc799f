/*
 * Makes sure of packages and pages, then runs the desktop release script.
 */
import { ensurePackages, runNode } from './lib/packages.mjs';
import { ensurePages } from './lib/pages.mjs';

ensurePackages();
ensurePages();
runNode('apps/desktop/scripts/release/package.ts', process.argv.slice(2));
