/*
 * Runs the update service against a local server that answers from a map of paths, with manifests
 * signed by a key pair made here. `publish` fills the map, `check` lets the service work through
 * it, and the tests compare the reported states and the version that the next start would choose.
 * Service, settings and versions folder are new for each test, while server, keys and map are
 * shared, so a test that needs the feed publishes first.
 */
import { execFileSync } from 'node:child_process';
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { setDismissedUpdateVersion } from '@velto/shared/config/settings';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import { InstalledVersions, isNewer } from '../release/installed-versions.ts';
import { UpdateService } from './updates.ts';

const folder = mkdtempSync(join(tmpdir(), 'updates-'));
const keys = generateKeyPairSync('ed25519');
const files = new Map<string, string | Buffer>();
/**
 * A path that isn't in the map gets an empty answer with status 200, so a deleted feed fails by
 * its content.
 */
const server = createServer((request, response) => response.end(files.get(request.url!)));
// Port 0 lets the system pick a free one, which is known only once the server listens.
await once(server.listen(0, '127.0.0.1'), 'listening');
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

let versions: InstalledVersions;
let updates: UpdateService;
let states: string[];
/**
 * Shared by all tests and not reset here: the expected count of 1 holds while a single test gets
 * as far as a restart.
 */
const restart = vi.fn(async () => {});

beforeEach(() => {
  freshConfigFolder();
  ensureStoredConfig();
  states = [];
  versions = new InstalledVersions(mkdtempSync(join(folder, 'config-')));
  updates = new UpdateService({
    currentVersion: '1.9.0',
    feed: { url: `${origin}/feed`, publicKey: keys.publicKey.export({ type: 'spki', format: 'pem' }).toString() },
    versions,
    onChange: ({ downloadState }) => states.push(downloadState),
    onProgress: () => {},
    restart,
  });
});

function layOut(place: string, version: string): void {
  mkdirSync(place, { recursive: true });
  writeFileSync(join(place, 'release.json'), JSON.stringify({ version }));
}

/**
 * `packed` differs from `version` where the archive is to hold another release than the manifest
 * promises.
 */
function publish(version: string, packed = version): void {
  layOut(folder, packed);
  const archive = execFileSync('tar', ['-cz', '-C', folder, 'release.json']);
  const sha256 = createHash('sha256').update(archive).digest('hex');
  const file = { target: `${process.platform}-${process.arch}`, url: `${origin}/file`, size: archive.length, sha256 };
  const manifest = JSON.stringify({ version, files: [file] });
  files.set('/file', archive).set('/feed', manifest);
  // Signed is the very text that is served, so even one added space breaks it. Ed25519 takes no
  // separate digest, hence the null.
  files.set('/feed.sig', sign(null, Buffer.from(manifest), keys.privateKey).toString('base64'));
}

async function check(): Promise<void> {
  // Two calls at once have to share one check; a second download would show up in the states.
  // Neither waits for the download, so the next line does.
  await Promise.all([updates.checkForUpdates(), updates.checkForUpdates()]);
  await vi.waitFor(() => expect(states.at(-1)).not.toBe('downloading'));
}

it('tells at launch what it found, and that the user has dismissed it', async () => {
  publish('1.9.0');
  expect(await updates.checkForUpdatesOnLaunch()).toEqual({ action: 'none' });
  publish('1.10.0');
  // Without this wait, the check at launch would answer `downloading`.
  await check();
  expect(await updates.checkForUpdatesOnLaunch()).toEqual({ action: 'ready', version: '1.10.0' });
  setDismissedUpdateVersion('1.10.0');
  expect(await updates.checkForUpdatesOnLaunch()).toMatchObject({ action: 'skipped', reason: 'dismissed' });
});

it('downloads a newer release once, for the next start, and installs it once', async () => {
  publish('1.10.0');
  await check();
  await check();
  expect(versions.choose('1.9.0')).toBe('1.10.0');
  // A noted start with no window after it counts as failed, and `choose` would pass over 1.10.0.
  // Installing clears the note, so it is chosen again below.
  versions.noteStart('1.10.0');
  await updates.installUpdate();
  await expect(updates.installUpdate()).rejects.toThrow('No update ready to install');
  // The first check gives `downloading` and `ready`, the second finds the version on disk and
  // gives `ready` again. The refused second install adds nothing.
  expect(states).toEqual(['downloading', 'ready', 'ready', 'installing']);
  expect([restart.mock.calls.length, versions.choose('1.9.0')]).toEqual([1, '1.10.0']);
});

it('offers a version that could not start here only to a user who asks', async () => {
  publish('1.10.0');
  await check();
  versions.noteStart('1.10.0');
  expect(await updates.checkForUpdates()).toMatchObject({ available: false, downloadState: 'idle' });
  // The version is still on disk, so it is `ready` without another download.
  expect(await updates.checkForUpdates({ isAsked: true })).toMatchObject({ available: true, downloadState: 'ready' });
});

it('still offers a finished download when a later check fails', async () => {
  publish('1.10.0');
  await check();
  files.delete('/feed');
  await check();
  expect(updates.getUpdateInfo()).toMatchObject({ downloadState: 'ready', latestVersion: '1.10.0' });
});

// The last column is the state at the end: `idle` where a valid manifest offers nothing to take,
// `error` where the signature or the archive doesn't hold.
it.each([
  ['an older release', () => publish('1.8.0'), 'idle'],
  ['a path as version', () => publish('2.0.0/../..'), 'idle'],
  ['another version in the archive', () => publish('2.0.0', '1.0.0'), 'error'],
  ['a changed archive', () => files.set('/file', 'changed'), 'error'],
  ['a changed manifest', () => files.set('/feed', `${files.get('/feed')} `), 'error'],
])('takes nothing from %s, and the next good release all the same', async (_name, spoil, state) => {
  // Comes first because the last two cases spoil one file of a good release and leave the others.
  publish('2.0.0');
  spoil();
  await check();
  expect([states.at(-1), versions.choose('1.9.0')]).toEqual([state, undefined]);
  publish('2.0.0');
  await check();
  expect(updates.getUpdateInfo()).toMatchObject({ downloadState: 'ready', error: undefined });
});

it('goes back from a version that showed no window, and keeps one to go back to', async () => {
  const names = ['2.0.0', '2.1.0', '2.2.0', '2.3.0.new-abc'];
  for (const name of names) layOut(versions.folderOf(name), name.slice(0, 5));
  versions.noteStart('2.2.0');
  // 2.2.0 has a start note, so 2.1.0 is next. For a running 2.1.0 nothing newer is left, and the
  // folder with the odd suffix doesn't count as a version.
  expect([versions.choose('1.9.0'), versions.choose('2.1.0')]).toEqual(['2.1.0', undefined]);
  await versions.tidy('2.2.0');
  expect(names.filter((name) => existsSync(versions.folderOf(name)))).toEqual(['2.1.0', '2.2.0']);
});

// Compared as text, `beta.10` would come before `beta.2`.
it.each([
  ['1.0.0', '1.0.0-beta.2'],
  ['1.0.0-beta.10', '1.0.0-beta.2'],
])('%s comes after %s', (later, earlier) => {
  expect([isNewer(later, earlier), isNewer(earlier, later), isNewer(later, later)]).toEqual([true, false, false]);
});
