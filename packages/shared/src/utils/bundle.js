// Plain JavaScript for any Node from 18 on: the scripts of a fresh clone ask it too.
import { readFileSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';

const ROOT = fileURLToPath(new URL('../../../..', import.meta.url));

/** Node takes a millisecond for each module that it finds and links, so a start loads them joined into a few files. */
export const BUNDLE_FOLDER = join(ROOT, '.cache', 'main');

/** The first module of each. A start of the application loads the first two, in this order. */
export const BUNDLES = {
  'first-steps': 'apps/desktop/src/main/first-steps.ts',
  launch: 'apps/desktop/src/main/launch.ts',
  server: 'packages/server-core/src/serve.ts',
  'pi-agent-server': 'packages/pi-agent-server/src/main.ts',
};

export function recordOf(bundle) {
  return join(BUNDLE_FOLDER, `${bundle}.json`);
}

export function versionOf(path) {
  const { size, mtimeMs } = statSync(path);
  return `${size} ${mtimeMs}`;
}

/** The bundle's first file; undefined when there is none, or one of its sources has changed since. */
export function findCurrentBundle(record) {
  try {
    const { entry: named, sources } = JSON.parse(readFileSync(record, 'utf8'));
    const entry = resolve(BUNDLE_FOLDER, named);
    // A copy of the project holds the bundle of the original.
    if (!entry.startsWith(BUNDLE_FOLDER)) return undefined;
    return Object.entries(sources).every(([path, version]) => versionOf(path) === version) ? entry : undefined;
  } catch {
    return undefined;
  }
}
