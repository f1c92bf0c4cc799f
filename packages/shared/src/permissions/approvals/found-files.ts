import { readdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { CHECK_TIME_MS, withinTime } from '../commands/index.ts';
import { globToRegex } from '../gate/mode-paths.ts';

export const PATTERN = /[*?[]/;
const ONE_OF = /\[[!^]?\]?[^\]]*\]/g;
/** To look at each one takes time. */
const MOST_FOUND = 300;

/** Hidden names are found only by patterns that begin with a dot. */
function nameFinder(pattern: string): (name: string) => boolean {
  const regex = globToRegex(pattern.replace(ONE_OF, '?'));
  return (name) => pattern.startsWith('.') === name.startsWith('.') && regex.test(name);
}

/** Undefined where it takes too long: a pattern can be made to take years. */
function inTime<T>(work: () => T): T | undefined {
  return attempt(() => withinTime(CHECK_TIME_MS, work));
}

const partsOf = (path: string) => path.split(/[\\/]+/).filter(Boolean);

/** Whether a path leads to this place, in which "*" stands for any name, or to what lies in it. */
export function leadsTo(path: string, place: string): boolean {
  const parts = partsOf(path);
  return partsOf(place).every((name, index) => name === parts[index] || (name === '*' && index < parts.length));
}

/** The same for a pattern that the shell has yet to complete. To zsh "**" is any number of folders. */
export const mayLeadTo = (pattern: string, places: readonly string[]): boolean =>
  inTime(() => places.some((place) => fits(partsOf(pattern), partsOf(place)))) ?? true;

function fits(parts: string[], names: string[]): boolean {
  const [[part, ...rest], [name, ...below]] = [parts, names];
  if (name === undefined || part === undefined) return name === undefined;
  const isFound = PATTERN.test(part) && nameFinder(part)(name);
  if (part === '**' && (fits(rest, names) || (isFound && fits(parts, below)))) return true;
  return (name === '*' || part === name || isFound) && fits(rest, below);
}

function namesIn(folder: string): string[] {
  return attempt(() => readdirSync(folder), []);
}

/** What a shell makes of a pattern; undefined if that is too much, or lies where a look may take for ever. */
export function findFiles(path: string, isFar: (folder: string) => boolean): string[] | undefined {
  let found = ['/'];
  for (const part of partsOf(path)) {
    if (PATTERN.test(part)) {
      if (found.some(isFar)) return undefined;
      const listed = found.map((folder) => ({ folder, names: namesIn(folder) }));
      const isFound = nameFinder(part);
      const matching = inTime(() =>
        listed.flatMap(({ folder, names }) => names.filter(isFound).map((name) => resolve(folder, name))),
      );
      if (!matching || matching.length > MOST_FOUND) return undefined;
      found = matching;
    } else {
      found = found.map((folder) => resolve(folder, `${part}/`));
    }
  }
  return found;
}
