import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT_ROOT } from '../../apps/desktop/src/main/host/paths.ts';

/** The lock file doesn't name them: the package `node` fetches the one for the machine while it is installed. */
const PROGRAMS = ['linux-x64', 'linux-arm64', 'darwin-x64', 'bin-darwin-arm64', 'win-x64'].map(
  (name) => `node-${name}`,
);

/** Asks the registry whether every system that the README names can install the Node that the lock file pins. */
export default async function run(): Promise<string[]> {
  const lock = JSON.parse(readFileSync(join(PROJECT_ROOT, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, { version: string }>;
  };
  const { version } = lock.packages['node_modules/node']!;
  const missing = PROGRAMS.filter((name) => !isPublished(`${name}@${version}`));
  assert.deepEqual(missing, [], `Without a build of Node ${version}`);
  return [`${version} is there for all ${PROGRAMS.length}`];
}

/** For a version that doesn't exist npm fails or, of a package that has others, prints nothing. */
function isPublished(name: string): boolean {
  try {
    const options = { encoding: 'utf8', shell: process.platform === 'win32' } as const;
    return execFileSync('npm', ['view', name, 'version'], options).trim() !== '';
  } catch {
    return false;
  }
}
