import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { BROWSER_FOLDERS } from '@velto/core/paths';

/** What drives without links answer, by how the system reaches them. A full one has them all the same. */
const NO_LINKS = ['EPERM', 'ENOSYS', 'ENOTSUP', 'EOPNOTSUPP', 'EIO'];

function takesLinks(folder: string): boolean {
  const link = join(folder, `.link-${process.pid}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    symlinkSync('.', link);
    rmSync(link);
    return true;
  } catch (error) {
    return !NO_LINKS.includes((error as NodeJS.ErrnoException).code ?? '');
  }
}

/**
 * Where the lock and the browser's profiles lie: in the folder of the settings, unless that is on a drive such as exFAT.
 * There no socket can be made, and without links the browser doesn't start.
 */
export function folderWithLinks(configDir: string): string {
  if (process.platform === 'win32' || takesLinks(configDir)) return configDir;
  // Not imported: the browser's start would wait for it, and most systems never come here.
  const hash = process.getBuiltinModule('node:crypto').createHash('sha256').update(configDir).digest('hex');
  return BROWSER_FOLDERS.map((name) => join(homedir(), name, hash.slice(0, 16))).find(takesLinks) ?? configDir;
}
