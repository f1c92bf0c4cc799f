import { existsSync, lstatSync, readlinkSync, realpathSync } from 'node:fs';
import { dirname, isAbsolute, relative, resolve, sep } from 'node:path';
import { attempt } from '@velto/core/attempt';

/** By the names alone. On Windows `relative` ignores case and gives an absolute path for another drive. */
export function isWithin(base: string, target: string): boolean {
  const path = relative(base, target);
  return path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path);
}

export function realpathIfExists(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return resolve(path);
  }
}

function isLink(path: string): boolean {
  return attempt(() => lstatSync(path).isSymbolicLink(), false);
}

/** Where the path really leads. A link whose file is missing ends the search: writing to it would create that file. */
export function nearestExisting(path: string): string | undefined {
  for (let place = resolve(path); ; place = dirname(place)) {
    if (existsSync(place)) return realpathIfExists(place);
    if (isLink(place) || place === dirname(place)) return undefined;
  }
}

/** Whether a link leads out of its folder, or would from another place. One that is gone meanwhile may have. */
export function linkMayLeadOut(link: string): boolean {
  try {
    const target = readlinkSync(link);
    return isAbsolute(target) || target.split(/[\\/]/).includes('..');
  } catch {
    return true;
  }
}

/** A link inside the folder that points out of it is outside. */
export function isPathWithinDirectory(targetPath: string, baseDir: string): boolean {
  return isWithin(baseDir, targetPath) && isWithin(realpathIfExists(baseDir), realpathIfExists(targetPath));
}

/** For a file that is about to be written, perhaps in folders that don't exist yet. */
export function isPathWithinDirectoryForCreation(targetPath: string, baseDir: string): boolean {
  if (!isWithin(baseDir, targetPath)) return false;
  const place = nearestExisting(targetPath);
  return place !== undefined && isWithin(realpathIfExists(baseDir), place);
}

/** ".git" as file systems read it: in any case, with the endings that Windows drops, and by its short name there. */
const GIT_NAME = /^(?:\.git|git~\d+)[. ]*(?::.*)?$/i;
export const isGitName = (name: string): boolean => GIT_NAME.test(name.replace(/\p{Cf}/gu, ''));

/** Without this file git takes no folder for a repository. Before 2.38 it can't be told to pass over a bare one. */
export const isHeadName = (name: string): boolean => /^HEAD[. ]*(?::.*)?$/i.test(name.replace(/\p{Cf}/gu, ''));

/**
 * The folders of a session that its scripts write to.
 * Not those where the host writes under names that can be foreseen, such as "meta" and "pi": through a link that
 * a script has left there, it would write over any file of the user's.
 */
export const SCRIPT_FOLDERS: ReadonlySet<string> = new Set(['data', 'plans', 'attachments', 'long_responses']);
