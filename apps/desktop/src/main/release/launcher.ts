// The one way into an installed application, also after updates. Packaging joins it into a file at a release's root.
import { spawnSync } from 'node:child_process';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { CONFIG_DIR } from '@velto/shared/utils/paths';
import { findBrowser, NO_BROWSER } from './find-browser.js';
import { InstalledVersions } from './installed-versions.ts';
import { linkPackages } from './package-links.ts';
import { readReleaseRecord } from './release-record.ts';

const ENTRY = 'apps/desktop/src/main/index.js';
const root = import.meta.dirname;
const isWindows = process.platform === 'win32';

/** With the Node that came with it. */
function startUpdate(folder: string): never {
  if (isWindows) linkPackages(folder);
  const node = join(folder, 'vendor', 'node', isWindows ? 'node.exe' : 'node');
  const words = [join(folder, ENTRY), ...process.argv.slice(2)];
  if (!isWindows) process.execve?.(node, [node, ...words], process.env);
  process.exit(spawnSync(node, words, { stdio: 'inherit' }).status ?? 1);
}

const browser = process.env['VELTO_BROWSER'] || findBrowser();
if (!browser) {
  console.error(NO_BROWSER);
  process.exit(1);
}
Object.assign(process.env, {
  VELTO_IS_PACKAGED: 'true',
  VELTO_BROWSER: browser,
  VELTO_LAUNCHER: JSON.stringify([process.execPath, import.meta.filename]),
  // The release's own folder may be read-only.
  VELTO_COMPILE_CACHE: join(CONFIG_DIR, 'compiled'),
});

const versions = new InstalledVersions(CONFIG_DIR);
const update = versions.choose(readReleaseRecord(root)!.version);
if (update) {
  versions.noteStart(update);
  startUpdate(versions.folderOf(update));
}
if (isWindows) linkPackages(root);
await import(pathToFileURL(join(root, ENTRY)).href);
