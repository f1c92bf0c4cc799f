import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, join, normalize, resolve, sep } from 'node:path';
import { normalizePath } from '@velto/core/paths';

export { isAbsolutePathForPlatform, normalizePath, pathStartsWith } from '@velto/core/paths';

/** Fixed when the process starts to use it: a folder that moved under running engines would split their state. */
export const CONFIG_DIR: string = process.env.VELTO_CONFIG_DIR || join(homedir(), '.velto');

export function expandPath(inputPath: string, basePath?: string): string {
  if (!inputPath) return inputPath;
  const home = homedir();
  if (inputPath === '~') return home;
  // Elsewhere a backslash is a letter like any other.
  const isBelowHome = inputPath.startsWith('~/') || (process.platform === 'win32' && inputPath.startsWith('~\\'));
  const expanded = (isBelowHome ? join(home, inputPath.slice(2)) : inputPath)
    // A function, since "$&" and the like in the home's name would be read as replacement patterns.
    .replaceAll('${HOME}', () => home)
    .replace(/\$HOME(?=\/|$)/g, () => home);
  return normalize(isAbsolute(expanded) ? expanded : resolve(basePath || process.cwd(), expanded));
}

/** Writes a path below the home directory as "~/...", so that it survives a move to another account or machine. */
export function toPortablePath(absolutePath: string): string {
  // Normalising a portable path would turn its slash round on Windows, and "~\x" is not read back.
  if (!absolutePath || absolutePath.startsWith('~/')) return absolutePath;
  const path = normalize(absolutePath);
  const home = homedir();
  if (path === home) return '~';
  return path.startsWith(home + sep) ? `~/${path.slice(home.length + 1).replaceAll(sep, '/')}` : path;
}

export function normalizePathForComparison(path: string): string {
  const absolute = normalizePath(resolve(path));
  return process.platform === 'win32' ? absolute.toLowerCase() : absolute;
}

let bundledAssetsRoot: string | undefined;

export function setBundledAssetsRoot(root: string): void {
  bundledAssetsRoot = root;
}

/** Finds a folder of the files that ship with the application; "." gives the resources folder itself. */
export function getBundledAssetsDir(subfolder: string): string | undefined {
  const parents = [join(process.cwd(), 'resources'), join(process.cwd(), 'dist', 'resources')];
  if (bundledAssetsRoot) parents.unshift(join(bundledAssetsRoot, 'resources'));
  return parents.map((parent) => join(parent, subfolder)).find((folder) => existsSync(folder));
}
