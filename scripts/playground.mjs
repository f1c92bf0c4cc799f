/*
 * Serves the playground page with Vite, adding any further command-line arguments.
 */
import { ensurePackages, runNode } from './lib/packages.mjs';

ensurePackages();
runNode('node_modules/vite/bin/vite.js', [
  '--config',
  'apps/desktop/vite.config.ts',
  '--open',
  '/playground.html',
  ...process.argv.slice(2),
]);
