import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { makeTestHome } from '@velto/test-kit/test-home';

const PROGRAM = join(import.meta.dirname, '../lib/programs/fill-drive.ts');
/** A drive of its own, which nobody else sees. */
const ON_SMALL_DRIVE = 'mkdir "$2" && mount -t tmpfs -o size=3m tmpfs "$2" && exec "$0" "$1" "$2"';

/** Whoever is told that a drive had no room for a thing must not find a part of it there. Needs Linux. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  try {
    const command = ['-rm', 'sh', '-c', ON_SMALL_DRIVE, process.execPath, PROGRAM, join(home.path, 'drive')];
    const { stdout } = await promisify(execFile)('unshare', command, { env: home.env, maxBuffer: 2 ** 26 });
    const { refused, left } = JSON.parse(stdout.trim().split('\n').at(-1)!) as { refused: number; left: string[] };
    if (left.length > 0) throw new Error(`Refused, and there all the same: ${left.join(', ')}`);
    if (refused === 0) throw new Error('The drive was never full');
    return [`${refused} things were refused, and nothing was left of them`];
  } finally {
    home.dispose();
  }
}
