/*
 * Decides whether the desktop application's pages and the bundles of its programs are up to date,
 * and builds them when they are not. The pages are judged by a stamp file, which holds a hash over
 * the paths, sizes and modification times of their sources; the bundles are judged by their own
 * records. ensurePages waits for both builds, while renewBundles only starts a bundle build and
 * goes on. The stamp is written after the page build.
 */
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BUNDLES, findCurrentBundle, recordOf } from '../../packages/shared/src/utils/bundle.js';
import { fail, projectEnv, projectNode, root } from './packages.mjs';

const sources = [
  'apps/desktop/src/renderer',
  'apps/desktop/src/bridge',
  'apps/desktop/src/transport',
  'apps/desktop/src/shared',
  'apps/desktop/scripts',
  'apps/desktop/index.html',
  'apps/desktop/vite.config.ts',
  'packages/core/src',
  'packages/server-core/src/transport',
  'packages/shared/src',
  'packages/ui/src',
  'package-lock.json',
];
const stamp = join(root, '.cache', 'pages-built');
const built = join(root, 'apps', 'desktop', 'dist');

function fingerprint() {
  const hash = createHash('sha256');
  // The default is worked out only for the entries of the list above; further down, the folder
  // entry already tells what it is. A path that doesn't exist counts as a file here, and the
  // second stat then leaves it out.
  const visit = (path, isFolder = statSync(path, { throwIfNoEntry: false })?.isDirectory()) => {
    if (isFolder) {
      // The hash depends on the order, so the entries are sorted to give the same result for the
      // same files.
      const entries = readdirSync(path, { withFileTypes: true }).sort((a, b) => (a.name < b.name ? -1 : 1));
      for (const entry of entries) visit(join(path, entry.name), entry.isDirectory());
    } else if (!/\.test\.tsx?$/.test(path)) {
      const info = statSync(path, { throwIfNoEntry: false });
      if (info) hash.update(`${path}:${info.size}:${info.mtimeMs}\n`);
    }
  };
  for (const source of sources) visit(join(root, source));
  return hash.digest('hex');
}

const areBundled = () => Object.keys(BUNDLES).every((bundle) => findCurrentBundle(recordOf(bundle)));
const bundleBuild = () => [
  projectNode(),
  [join(root, 'apps/desktop/scripts/build-bundles.ts')],
  { env: projectEnv(), stdio: 'inherit' },
];

/** Without it the application runs from its sources and only starts more slowly, so a failure ends nothing. */
export function ensureBundles() {
  if (!areBundled()) spawnSync(...bundleBuild());
}

/** For the next start, beside what runs already. */
export function renewBundles() {
  if (!areBundled()) spawn(...bundleBuild()).unref();
}

/**
 * Both are needed, since the stamp lies outside the built folder and would outlast its removal.
 */
export const hasPages = () => existsSync(built) && existsSync(stamp);
export const arePagesCurrent = () => hasPages() && readFileSync(stamp, 'utf8') === fingerprint();

/** Builds the pages, and the bundles of the programs behind them, when a source of theirs changed. */
export function ensurePages() {
  ensureBundles();
  // Taken before the build, so a source that is changed while it runs no longer fits the stamp,
  // and the next call builds again.
  const wanted = fingerprint();
  if (hasPages() && readFileSync(stamp, 'utf8') === wanted) return;
  console.log('Building the pages…');
  const result = spawnSync(projectNode(), [join(root, 'apps/desktop/scripts/build.ts')], {
    cwd: root,
    env: projectEnv(),
    stdio: 'inherit',
  });
  if (result.status !== 0) fail('The pages could not be built.');
  mkdirSync(join(root, '.cache'), { recursive: true });
  writeFileSync(stamp, wanted);
}
