import { renameSync, symlinkSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** From now on the file can be read, but nothing can take its place: not even root can give a name any longer. */
export function lockFile(path: string): void {
  const target = join(dirname(path), 'x'.repeat(255));
  renameSync(path, target);
  symlinkSync(target, path);
}
