import { existsSync, renameSync, rmSync } from 'node:fs';
import { resolve } from 'node:path';
import { build } from 'vite';
import { PAGES_FOLDER } from '../src/main/host/paths.ts';
import { earlierPagesOf } from '../src/main/shell/page-server.ts';

/** Builds the pages of the windows into `dist/renderer`. */
export async function buildPages(): Promise<void> {
  if (existsSync(PAGES_FOLDER)) keepEarlierPages();
  await build({ configFile: resolve(import.meta.dirname, '../vite.config.ts'), logLevel: 'warn' });
}

function keepEarlierPages(): void {
  const earlier = earlierPagesOf(PAGES_FOLDER);
  try {
    rmSync(earlier, { recursive: true, force: true });
    renameSync(PAGES_FOLDER, earlier);
  } catch (error) {
    // Windows moves no folder with an open file. Only an application that still runs would miss them.
    console.warn('The earlier pages could not be kept:', error);
  }
}

if (import.meta.main) await buildPages();
