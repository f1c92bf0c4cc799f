import { fileURLToPath } from 'node:url';
import { ensurePackages, runNode } from './lib/packages.mjs';
import { renewBundles } from './lib/pages.mjs';

// Without them the server has no rules for Explore and no guides, and corrected rules never reach its copy.
const assets = process.env.VELTO_BUNDLED_ASSETS_ROOT ?? fileURLToPath(new URL('../apps/desktop', import.meta.url));

ensurePackages();
runNode('packages/server-core/src/main.js', process.argv.slice(2), { VELTO_BUNDLED_ASSETS_ROOT: assets });
renewBundles();
