import { mkdirSync, rmSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** What drives without links answer, by how the system reaches them. A full one has them all the same. */
const NO_LINKS = ['EPERM', 'ENOSYS', 'ENOTSUP', 'EOPNOTSUPP', 'EIO'];

/**
 * Where the lock and the browser's profiles lie: in the folder of the settings, unless that is on a drive such as exFAT.
 * There no socket can be made, and without links the browser doesn't start.
 */
export function folderWithLinks(configDir: string): string {
  if (process.platform === 'win32') return configDir;
  const link = join(configDir, `.link-${process.pid}`);
  mkdirSync(configDir, { recursive: true, mode: 0o700 });
  try {
    symlinkSync('.', link);
    rmSync(link);
    return configDir;
  } catch (error) {
    if (!NO_LINKS.includes((error as NodeJS.ErrnoException).code ?? '')) return configDir;
  }
  // Not imported: the browser's start would wait for it, and most systems never come here.
  const hash = process.getBuiltinModule('node:crypto').createHash('sha256').update(configDir).digest('hex');
  // The sign-ins below it are kept from agents by this name.
  return join(homedir(), '.velto/browser', hash.slice(0, 16));
}
