/**
 * Of "\\host\share" and "//host/share". The system has more names for the same: "\\?\UNC\host", and in Git's shell
 * "/proc/sys/Device/Mup/host". "\\?\C:\" is a drive, as some programs print it.
 */
const HOST = /^[\\/](?:[\\/]+|(?=\?\?[\\/]|proc[\\/]+sys[\\/]))(?!\?[\\/][a-z]:)([^\\/]+)/i;

const hostOf = (path: string) => HOST.exec(path)?.[1]?.toLowerCase();

/**
 * Whether a mere look at the path would send the user's login to a computer that none of the folders lies on: Windows
 * signs in there by itself, and whoever gets that login can guess the password from it. Decided by the names alone.
 */
export function isForeignShare(path: string, folders: readonly string[]): boolean {
  const host = process.platform === 'win32' ? hostOf(path) : undefined;
  return host !== undefined && !folders.some((folder) => hostOf(folder) === host);
}
