import { resolve } from 'node:path';
import { build } from 'vite';

/** Builds the pages of the windows into `dist/renderer`. */
export async function buildPages(): Promise<void> {
  await build({ configFile: resolve(import.meta.dirname, '../vite.config.ts'), logLevel: 'warn' });
}

if (import.meta.main) await buildPages();
