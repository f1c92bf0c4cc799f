import { readdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { globToRegex } from '../gate/mode-paths.ts';

export const PATTERN = /[*?[]/;
const ONE_OF = /\[[!^]?\]?[^\]]*\]/g;
/** To look at each one takes time. */
const MOST_FOUND = 300;

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => !name.startsWith('.'));
  } catch {
    return [];
  }
}

/** What a shell makes of a pattern that names no hidden files; undefined if that is too much. */
export function findFiles(path: string): string[] | undefined {
  let found = ['/'];
  for (const part of path.split(/[\\/]/)) {
    const pattern = PATTERN.test(part) && globToRegex(part.replace(ONE_OF, '?'));
    found = found.flatMap((folder) =>
      (pattern ? namesIn(folder).filter((name) => pattern.test(name)) : [part]).map((name) =>
        resolve(folder, `${name}/`),
      ),
    );
    if (found.length > MOST_FOUND) return undefined;
  }
  return found;
}
