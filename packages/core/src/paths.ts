/** The path with "/" as its only separator, for comparing paths across platforms. */
export function normalizePath(path: string): string {
  return path.replaceAll('\\', '/');
}

/** True when `file` lies somewhere below `folder`; either separator counts. */
export function pathStartsWith(file: string, folder: string): boolean {
  if (!folder) return false;
  const base = folder.replace(/[\\/]+$/, '');
  const next = file[base.length];
  return file.startsWith(base) && (next === '/' || next === '\\');
}

/**
 * Windows calls "\x" and "/x" absolute too, but they hang on the current drive,
 * so only drive-letter and UNC forms name one place there.
 */
export function isAbsolutePathForPlatform(path: string, platform: string): boolean {
  if (platform !== 'win32') return path.startsWith('/');
  return /^[a-z]:[\\/]/i.test(path) || /^[\\/]{2}[^\\/]/.test(path);
}

/**
 * Holds what can't lie in its usual place, because the workspace's folder has something else under that name. Not
 * ".velto": in a home folder that is the application's own.
 */
export const OWN_FOLDER = '.velto-workspace';

/**
 * In the user's home, for the browser's profiles where the settings lie on a drive that can't hold them. The first can
 * itself lead to such a drive. Agents and other programs are kept from the sign-ins below both.
 */
export const BROWSER_FOLDERS = ['.velto/browser', '.velto-browser'];
