import { existsSync, renameSync, rmSync } from 'node:fs';
import { resolve } from 'node:path';
import { build } from 'vite';
import { PAGES_FOLDER } from '../src/main/host/paths.ts';
import { earlierPagesOf } from '../src/main/shell/page-server.ts';

/** Builds the pages of the windows into `dist/renderer`. */
export async function buildPages(): Promise<void> {
  if (existsSync(PAGES_FOLDER)) {
    rmSync(earlierPagesOf(PAGES_FOLDER), { recursive: true, force: true });
    renameSync(PAGES_FOLDER, earlierPagesOf(PAGES_FOLDER));
  }
  await build({ configFile: resolve(import.meta.dirname, '../vite.config.ts'), logLevel: 'warn' });
}

if (import.meta.main) await buildPages();
