import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import {
  isGitName,
  isHeadName,
  isPathWithinDirectoryForCreation,
  isWithin,
  nearestExisting,
  realpathIfExists,
} from '@velto/session-tools-core/runtime/path-security';
import { debug } from '../../utils/debug.ts';
import { normalizePath } from '../../utils/paths.ts';
import { CHECK_TIME_MS, withinTime } from '../commands/index.ts';
import { linkTarget } from './far-drives.ts';

/** A path as the shells of this machine write it: Git's own on Windows says "/c/a" for "C:\\a". */
export function expandHome(path: string): string {
  if (path === '~' || path.startsWith('~/')) return homedir() + path.slice(1);
  return process.platform === 'win32' ? path.replace(/^\/([a-z])(?![^/])/i, '$1:') : path;
}

const MOST_LINKS = 40;

/** Also for a file that isn't there yet, and whose folders aren't, or to which only a link leads. */
export function realPath(path: string, links = 0): string {
  const parent = dirname(path);
  if (parent === path || existsSync(path)) return realpathIfExists(path);
  const folder = realPath(parent, links);
  const target = links < MOST_LINKS ? linkTarget(path) : undefined;
  return target === undefined ? join(folder, basename(path)) : realPath(resolve(folder, target), links + 1);
}

/**
 * Where a path may lead. Behind a link, ".." is the folder above the link's target to most commands, and the one above
 * the link itself to whatever shortens the path first. Nothing is looked at where `isFar` says so.
 */
export const realPlaces = (path: string, isFar = (_path: string) => false): string[] =>
  Array.from(new Set([path, resolve(path)]))
    .filter((each) => !isFar(each))
    .map((each) => realPath(each));

const foldCase = (path: string) => (process.platform === 'win32' ? path.toLowerCase() : path);

export const normalizeForComparison = (path: string): string => foldCase(normalizePath(resolve(path)));

/** Looks at where the paths really lead: a link inside the folder may point out of it. */
export function isPathWithinDirectory(targetPath: string, baseDir: string): boolean {
  return isPathWithinDirectoryForCreation(expandHome(targetPath), expandHome(baseDir));
}

const namesGit = (path: string) => path.split(/[\\/]/).some(isGitName);

/** Whoever writes a repository's settings chooses the programs that `git status` runs there. */
export function isGitPath(path: string): boolean {
  const whole = resolve(expandHome(path));
  const real = nearestExisting(whole) ?? '';
  const names = existsSync(whole) ? [whole, real] : [whole];
  return namesGit(path) || namesGit(real) || names.some((name) => isHeadName(basename(name)));
}

/**
 * The repository inside `folder` in whose work tree the path lies. Its settings may name any of its files as a program.
 */
export function workTreeAround(path: string, folder: string): string | undefined {
  const top = realpathIfExists(expandHome(folder));
  for (let place = nearestExisting(expandHome(path)); place?.startsWith(top); place = dirname(place)) {
    if (existsSync(join(place, '.git'))) return place;
  }
  return undefined;
}

const escape = (text: string) => text.replace(/[.+^${}()|[\]\\]/g, '\\$&');
const WILDCARDS: Readonly<Record<string, string>> = { '**': '[^]*', '*': '[^/]*', '?': '[^]' };

export function globToRegex(pattern: string): RegExp {
  const source = expandHome(pattern)
    .split(/(\*\*|\*|\?)/)
    .map((part) => WILDCARDS[part] ?? escape(part))
    .join('');
  return new RegExp(`^${source}$`);
}

/** What stands before the wildcards of a pattern. */
const fixedFolder = (pattern: string) => pattern.replace(/[^\\/]*[*?][^]*$/, '') || '/';

export function matchesAllowedWritePath(filePath: string, allowedPaths: readonly string[]): boolean {
  const path = normalizeForComparison(expandHome(filePath));
  try {
    const matching = withinTime(CHECK_TIME_MS, () => allowedPaths.filter((pattern) => matchesGlob(path, pattern)));
    // A link in an allowed folder may lead out of it.
    const place = realPath(resolve(expandHome(filePath)));
    return matching.some((pattern) => isWithin(realPath(resolve(expandHome(fixedFolder(pattern)))), place));
  } catch {
    return false;
  }
}

function matchesGlob(path: string, pattern: string): boolean {
  try {
    // In the path's form, or a "~" pattern would match nothing on Windows.
    const isMatch = globToRegex(foldCase(normalizePath(expandHome(pattern)))).test(path);
    if (isMatch) debug(`[Mode] Path "${path}" matches allowed pattern "${pattern}"`);
    return isMatch;
  } catch (error) {
    debug(`[Mode] Invalid glob pattern "${pattern}":`, error);
    return false;
  }
}
