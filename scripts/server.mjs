import { ensurePackages, runNode } from './lib/packages.mjs';

ensurePackages();
runNode('packages/server-core/src/main.js', process.argv.slice(2));
