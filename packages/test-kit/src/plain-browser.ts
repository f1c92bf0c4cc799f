import { writeFileSync } from 'node:fs';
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
