// Builds what the windows load. With --watch the pages are built again on every change.
import { resolve } from 'node:path';
import { build } from 'vite';
import { buildPages } from './build-pages.ts';

if (process.argv.includes('--watch')) {
  await build({
    configFile: resolve(import.meta.dirname, '../vite.config.ts'),
    logLevel: 'warn',
    // Emptying the folder first would leave open windows without their pages for a moment.
    build: { watch: {}, emptyOutDir: false },
  });
} else {
  await buildPages();
}
