import { readdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { globToRegex } from '../gate/mode-paths.ts';

export const PATTERN = /[*?[]/;
const ONE_OF = /\[[!^]?\]?[^\]]*\]/g;
/** To look at each one takes time. */
const MOST_FOUND = 300;

/** Hidden names are found only by patterns that begin with a dot. */
const canFind = (pattern: string, name: string) =>
  pattern.startsWith('.') === name.startsWith('.') && globToRegex(pattern.replace(ONE_OF, '?')).test(name);

const partsOf = (path: string) => path.split(/[\\/]+/).filter(Boolean);

/**
 * Whether a path leads to this place or to what lies in it. There, "*" stands for any name. In a pattern "**" is any
 * number of folders, as to zsh.
 */
export function leadsTo(path: string, place: string, isPattern: boolean): boolean {
  const fits = (parts: string[], names: string[]): boolean => {
    const [[part, ...rest], [name, ...below]] = [parts, names];
    if (name === undefined || part === undefined) return name === undefined;
    const isFound = isPattern && PATTERN.test(part) && canFind(part, name);
    if (isPattern && part === '**' && (fits(rest, names) || (isFound && fits(parts, below)))) return true;
    return (name === '*' || part === name || isFound) && fits(rest, below);
  };
  return fits(partsOf(path), partsOf(place));
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

/** What a shell makes of a pattern; undefined if that is too much. */
export function findFiles(path: string): string[] | undefined {
  let found = ['/'];
  for (const part of path.split(/[\\/]/)) {
    found = found.flatMap((folder) =>
      (PATTERN.test(part) ? namesIn(folder).filter((name) => canFind(part, name)) : [part]).map((name) =>
        resolve(folder, `${name}/`),
      ),
    );
    if (found.length > MOST_FOUND) return undefined;
  }
  return found;
}
