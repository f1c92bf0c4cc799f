import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * The pages of a test live for seconds. A fifth of all that their browser does would go into making their code faster,
 * beside it and for later.
 */
const FLAGS = ['--js-flags=--no-opt --no-maglev'];

/** A program in this folder that starts the browser so. */
export function plainBrowser(folder: string): string {
  const program = join(folder, 'browser');
  const words = [process.env.VELTO_BROWSER || 'chromium', ...FLAGS].map(
    (word) => `'${word.replaceAll("'", String.raw`'\''`)}'`,
  );
  writeFileSync(program, `#!/bin/sh\nexec ${words.join(' ')} "$@"\n`, { mode: 0o755 });
  return program;
}

/** As for somebody who saves energy: without a graphics card a fifth of its work would be drawing 60 frames a second. */
export function saveFrames(configDir: string): void {
  const folder = join(configDir, 'browser/app');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const always = 3;
  const settings = { performance_tuning: { battery_saver_mode: { state: always } } };
  writeFileSync(join(folder, 'Local State'), JSON.stringify(settings));
}
