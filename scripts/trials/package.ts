/*
 * Packs a release, unpacks it into a folder of its own and checks that the copy works without the
 * project around it. The bundled Node first loads the parts named in the probe, and then the
 * application starts twice, once for each protocol, in a mount namespace that hides the project.
 * The second start goes on to an update made of hard links to the same files. All of it lies in
 * one test home, which goes away at the end even after a failure.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { loadavg } from 'node:os';
import { dirname, join } from 'node:path';
import { makeTestHome } from '@velto/test-kit/test-home';
import sharp from 'sharp';
import { Desktop } from '../../apps/desktop/e2e/support/desktop.ts';
import { packageRelease } from '../../apps/desktop/scripts/release/package.ts';
import { PROJECT_ROOT } from '../../apps/desktop/src/main/host/paths.ts';
import { thumbnailUrl } from '../../apps/desktop/src/shared/thumbnail-url.ts';

/** What runs outside the main thread or is read as a file, and so could be missing without a start noticing. */
const PROBE = `
const { parseMermaid } = await import('./packages/session-tools-core/src/mermaid/parse.ts');
const { resolveRipgrepPath } = await import('@velto/shared/agent/backend/runtime-paths');
await import('@lydell/node-pty');
await parseMermaid('graph TD; a-->b');
if (!resolveRipgrepPath({ appRootPath: process.cwd(), isPackaged: true })) throw new Error('No ripgrep');
`;

/**
 * The way out to / is needed because a working directory inside the project would still show the
 * old files under the new mount. A failed mount ends the script, so the program never starts with
 * something left visible. The installation has to lie outside the project, or it would be hidden
 * too.
 */
const HIDE = `
mount -t tmpfs none "$1" && cd / || exit 1
for node in $(which -a node); do mount --bind /dev/null "$node" || exit 1; done
exec "$2"`;

/** Runs a program where neither the project nor a Node on the path exists. Linux only. */
const isolated = (program: string) => ['unshare', '-rm', 'sh', '-c', HIDE, 'hide', PROJECT_ROOT, program];

export default async function run(): Promise<string[]> {
  const place = makeTestHome();
  try {
    const archive = await packageRelease(place.path, {});
    const folder = join(place.path, 'an installation');
    mkdirSync(folder);
    execFileSync('tar', ['-xf', archive, '-C', folder]);
    // The output is a number, a tab and the path, and parsing stops at the tab.
    const unpacked = Number.parseInt(execFileSync('du', ['-sm', folder], { encoding: 'utf8' }));
    // The imports of the probe are resolved from the working directory, hence the folder. With an
    // empty environment nothing set on this machine can help, and an error in the probe makes the
    // call throw.
    execFileSync(join(folder, 'vendor/node/node'), ['--input-type=module', '-e', PROBE], { cwd: folder, env: {} });
    return [
      `${Math.round(statSync(archive).size / 1e6)} MB packed, ${unpacked} MB unpacked`,
      await talk(folder, 'anthropic'),
      await talk(folder, 'openai'),
      `load ${loadavg()[0]!.toFixed(1)}`,
    ];
  } finally {
    place.dispose();
  }
}

async function talk(folder: string, protocol: 'anthropic' | 'openai'): Promise<string> {
  let began = 0;
  const desktop = new Desktop({
    protocol,
    command: isolated(join(folder, 'velto')),
    env: { PATH: '/usr/bin:/bin' },
    // The measured time starts when the home is being prepared, not when the object is made.
    prepare: () => void (began = performance.now()),
  });
  try {
    await desktop.start();
    await desktop.page.getByRole('textbox').first().waitFor();
    const startMs = Math.round(performance.now() - began);
    await desktop.chat('Are you packed?', 'Packed and answering.');
    await showThumbnail(desktop);
    if (protocol === 'openai') await startUpdate(desktop, folder);
    return `${protocol}: answers; first start ${startMs} ms until one can type`;
  } catch (error) {
    console.error(desktop.app?.output());
    throw error;
  } finally {
    await desktop.dispose();
  }
}

async function showThumbnail({ home, page }: Desktop): Promise<void> {
  const path = join(home.path, 'picture.png');
  await sharp({ create: { width: 600, height: 300, channels: 3, background: 'teal' } }).toFile(path);
  // The braces keep the constant local to this evaluation, and the value of the block is the
  // promise, which the page waits for. The picture is 600 wide, so a width of 256 shows that it
  // was scaled down and not passed on as it is.
  const show = `const image = new Image(); image.src = "${thumbnailUrl(path)}"; image.decode().then(() => image.width)`;
  assert.equal(await page.evaluate(`{ ${show} }`), 256);
}

/** The same files under a higher number, where an update would put them. */
async function startUpdate(desktop: Desktop, folder: string): Promise<void> {
  const update = join(desktop.home.configDir, 'versions', '999.0.0');
  // Not recursive, so the configuration folder must exist by now, and the one for versions must
  // not.
  mkdirSync(dirname(update));
  // Hard links cost hardly any space, but need both folders on one file system.
  execFileSync('cp', ['-al', folder, update]);
  // Removed before it is written, since writing through the hard link would change the number in
  // the first installation as well.
  rmSync(join(update, 'release.json'));
  writeFileSync(join(update, 'release.json'), JSON.stringify({ version: '999.0.0' }));
  await desktop.restart();
  await desktop.chat('And after an update?', 'Still answering.');
  // Both names lead to the same file on disk, but this link gives the path that the process was
  // started by, and so tells the update from the installation.
  assert.equal(readlinkSync(`/proc/${desktop.app.pid}/exe`), join(update, 'vendor/node/node'));
  assert(!existsSync(join(dirname(update), 'starting-999.0.0')), 'The start was not confirmed');
  const links = readFileSync(join(desktop.home.path, '.local/share/applications/velto-links.desktop'), 'utf8');
  assert(links.includes(join(folder, 'launcher.mjs')), 'Links would not go through the launcher');
}
