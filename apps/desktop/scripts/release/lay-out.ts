import {
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join, relative } from 'node:path';
import { SUBPROCESSES } from '@velto/shared/subprocesses';
import { BUNDLE_FOLDER, BUNDLES, findCurrentBundle, recordOf } from '@velto/shared/utils/bundle';
import { build } from 'esbuild';
import { PROJECT_ROOT } from '../../src/main/host/paths.ts';
import { RELEASE_RECORD, type ReleaseRecord } from '../../src/main/release/release-record.ts';
import { findLibraries, readManifest } from './libraries.ts';

/** Already in the built pages, or only for tests. Every other package is shipped with its `dependencies`. */
const UNSHIPPED_PACKAGES = ['ui', 'test-kit'];
const DESKTOP = 'apps/desktop';
const DESKTOP_SOURCES = ['src/main', 'src/bridge', 'src/shared', 'src/transport'];
const DESKTOP_FILES = ['dist/renderer', 'dist/bridge.js', 'resources', 'package.json'];
const TESTS = /\.test\.tsx?$|vitest\.config\.ts$/;
const NEVER_RUN = /\.([cm]?js\.map|d\.[cm]?ts(\.map)?)$/;

const SHELL_COMMAND = `#!/bin/sh
here=$(dirname "$(readlink -f "$0")")
exec "$here/vendor/node/node" "$here/launcher.mjs" "$@"
`;
const WINDOWS_COMMAND = '@"%~dp0vendor\\node\\node.exe" "%~dp0launcher.mjs" %*\r\n';

/**
 * Lays a release out as the project is, so that subprocesses, workers, scripts and native libraries are found by the
 * very paths that development and tests use. Our Node runs the sources as they are.
 */
export async function layOutRelease(folder: string, record: ReleaseRecord): Promise<void> {
  const packages = readdirSync(join(PROJECT_ROOT, 'packages'))
    .filter((name) => !UNSHIPPED_PACKAGES.includes(name))
    .map((name) => `packages/${name}`)
    .filter((path) => existsSync(join(PROJECT_ROOT, path, 'package.json')));
  const desktop = [...DESKTOP_SOURCES, ...DESKTOP_FILES].map((part) => `${DESKTOP}/${part}`);
  for (const path of [...packages, ...desktop]) copy(path, folder, TESTS);
  for (const path of librariesOf(packages)) copy(relative(PROJECT_ROOT, path), folder, NEVER_RUN);
  // Links, since Node strips no types from files that really lie among the libraries.
  // On Windows the launcher makes them.
  const links = join(folder, 'node_modules/@velto');
  mkdirSync(links);
  if (process.platform !== 'win32') {
    for (const path of packages) symlinkSync(`../../${path}`, join(links, basename(path)));
  }
  for (const bundle of Object.keys(BUNDLES)) addBundle(folder, recordOf(bundle));
  await addLauncher(folder);
  for (const entry of Object.values(SUBPROCESSES)) {
    if (!existsSync(join(folder, entry))) throw new Error(`The release lacks ${entry}`);
  }
  writeFileSync(join(folder, RELEASE_RECORD), JSON.stringify(record, null, 2));
}

function copy(path: string, folder: string, unwanted: RegExp): void {
  const filter = (source: string) => basename(source) !== 'node_modules' && !unwanted.test(source);
  cpSync(join(PROJECT_ROOT, path), join(folder, path), { recursive: true, verbatimSymlinks: true, filter });
}

function librariesOf(packages: string[]): string[] {
  const declared = (path: string) => Object.keys(readManifest(join(PROJECT_ROOT, path)).dependencies ?? {});
  const wanted = new Map(packages.map((path) => [join(PROJECT_ROOT, path), declared(path)]));
  // The desktop's list holds those of its pages too. Any mention counts, since some are loaded by a name in a variable.
  const sources = globSync(DESKTOP_SOURCES.map((part) => join(PROJECT_ROOT, DESKTOP, part, '**/*.{ts,js}')));
  const texts = sources.filter((path) => !TESTS.test(path)).map((path) => readFileSync(path, 'utf8'));
  const isMentioned = (name: string) => texts.some((text) => text.includes(`'${name}'`) || text.includes(`'${name}/`));
  wanted.set(join(PROJECT_ROOT, DESKTOP), declared(DESKTOP).filter(isMentioned));
  return findLibraries(PROJECT_ROOT, wanted);
}

function addBundle(folder: string, record: string): void {
  const entry = findCurrentBundle(record);
  if (!entry) throw new Error(`A bundle is not built: ${record}`);
  const { files } = JSON.parse(readFileSync(record, 'utf8')) as { files: string[] };
  const bundle = relative(PROJECT_ROOT, BUNDLE_FOLDER);
  for (const name of files) copy(join(bundle, name), folder, TESTS);
  // No source of a release ever changes, so a start has none to compare.
  writeFileSync(join(folder, bundle, basename(record)), JSON.stringify({ entry: basename(entry), sources: {} }));
}

async function addLauncher(folder: string): Promise<void> {
  const isWindows = process.platform === 'win32';
  cpSync(process.execPath, join(folder, 'vendor/node', isWindows ? 'node.exe' : 'node'));
  await build({
    entryPoints: [join(PROJECT_ROOT, DESKTOP, 'src/main/release/launcher.ts')],
    outfile: join(folder, 'launcher.mjs'),
    bundle: true,
    format: 'esm',
    platform: 'node',
  });
  if (isWindows) writeFileSync(join(folder, 'velto.cmd'), WINDOWS_COMMAND);
  else writeFileSync(join(folder, 'velto'), SHELL_COMMAND, { mode: 0o755 });
}
