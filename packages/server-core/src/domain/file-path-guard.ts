import { readlink, realpath, stat } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, isAbsolute, join, normalize, resolve, sep } from 'node:path';
import { BROWSER_FOLDERS } from '@velto/core/paths';
import { isForeignShare } from '@velto/shared/utils/network/foreign-share';
import { CONFIG_DIR } from '@velto/shared/utils/paths';

const OUTSIDE = 'Access denied: file path is outside allowed directories';

const SENSITIVE_FILES: readonly RegExp[] = [
  /\.ssh[\\/]/,
  /\.gnupg[\\/]/,
  /\.aws[\\/]credentials/,
  /\.env$/,
  /\.env\./,
  /credentials\.json$/,
  // The user's keys for services, which any program of this machine can decrypt. Its copies can be shown in their
  // folder.
  /credentials\.enc$/,
  /messaging[\\/]whatsapp-auth[\\/]/,
  /secrets?\./i,
  /\.pem$/,
  /\.key$/,
];

/**
 * Checks a path that came from outside before it is read, written or opened, and gives the one to use: the real path,
 * or for a file that does not exist yet the normalised one. Fails when the path leaves the home folder, the temporary
 * folder and `additionalAllowedDirs`, or names a file that holds secrets, a pipe or a device.
 */
export async function validateFilePath(
  filePath: string,
  additionalAllowedDirs: readonly string[] = [],
): Promise<string> {
  const normalised = normalize(filePath);
  const path = normalised.startsWith('~') ? homedir() + normalised.slice(1) : normalised;
  if (!isAbsolute(path)) throw new Error('Only absolute file paths are allowed');

  const allowed = await withRealPaths([homedir(), ...temporaryFolders(), ...additionalAllowedDirs]);
  // An answer need only name the path: it is looked up before anybody clicks.
  if (isForeignShare(filePath, allowed)) throw new Error(OUTSIDE);
  const existing = await realpath(path).catch(() => undefined);
  // Writing a new file follows the links above it, so it counts where it would really appear.
  const destination = existing ?? (await realPathOfNewFile(path));
  if (!allowed.some((folder) => isInside(destination, folder))) {
    throw new Error(OUTSIDE);
  }
  const result = existing ?? path;
  // The browser's profiles hold the cookies of the sites that the user is signed in to.
  const profiles = await withRealPaths([
    join(CONFIG_DIR, 'browser'),
    ...BROWSER_FOLDERS.map((name) => join(homedir(), name)),
  ]);
  const isProfile = profiles.some((folder) => isInside(destination, folder));
  if (isProfile || SENSITIVE_FILES.some((pattern) => pattern.test(result) || pattern.test(destination))) {
    throw new Error('Access denied: cannot read sensitive files');
  }
  if (existing && (await isEndless(existing))) throw new Error('Access denied: not a regular file');
  return result;
}

/** On macOS each user has one of their own beside the common one, where agents put what they show. */
const temporaryFolders = (): string[] => (process.platform === 'darwin' ? [tmpdir(), '/tmp'] : [tmpdir()]);

/** Reading a pipe waits for ever, and four such reads leave no thread for any other file. */
async function isEndless(path: string): Promise<boolean> {
  const stats = await stat(path);
  return !stats.isFile() && !stats.isDirectory();
}

function isInside(path: string, folder: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

/** An allowed folder may itself be reached through a link, as the temporary folder is on some systems. */
async function withRealPaths(folders: readonly string[]): Promise<string[]> {
  const named = folders.filter(Boolean).map((folder) => normalize(folder));
  const real = await Promise.all(named.map((folder) => realpath(folder).catch(() => folder)));
  return [...named, ...real];
}

async function realPathOfNewFile(path: string, linksLeft = 40): Promise<string> {
  const parent = dirname(path);
  if (parent === path) return path;
  const real = await realpath(path).catch(() => undefined);
  if (real !== undefined) return real;
  const target = await readlink(path).catch(() => undefined);
  // A link to a file that is missing: writing to it creates the file there.
  if (target !== undefined) {
    if (linksLeft === 0) throw new Error(OUTSIDE);
    return realPathOfNewFile(resolve(parent, target), linksLeft - 1);
  }
  return join(await realPathOfNewFile(parent, linksLeft), basename(path));
}
