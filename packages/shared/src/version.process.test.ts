/*
 * Runs the manifest reader and the installer end to end against an HTTP server on the loopback
 * address. Before each test a small app folder is packed with tar, and the manifest, its signature
 * and the archive go into `files`, from which the server answers. A test swaps single entries
 * there to imitate a feed or an archive that was tampered with.
 */
import { execFileSync } from 'node:child_process';
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { installVersion } from './version-installer.ts';
import { findReleaseFile, readVersionManifest } from './version-manifest.ts';

/**
 * PEM text, because `readVersionManifest` takes the public key as a string. One pair serves all
 * tests.
 */
const { publicKey, privateKey } = generateKeyPairSync('ed25519', {
  publicKeyEncoding: { type: 'spki', format: 'pem' },
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
});

let folder: string;
let origin: string;
let files: Record<string, string | Buffer>;
/**
 * The handler looks into `files` at each request, so a test can replace an entry while the server
 * is already listening.
 */
const server = createServer((request, response) => {
  const body = files[request.url!];
  response.writeHead(body === undefined ? 404 : 200).end(body);
});

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'version-'));
  mkdirSync(join(folder, 'app'));
  writeFileSync(join(folder, 'app', 'main.js'), 'new');
  execFileSync('tar', ['-czf', join(folder, 'release.tgz'), '-C', join(folder, 'app'), '.']);
  // Port 0 lets the system pick a free port. The address is known only once the server listens, so
  // the manifest, which contains it, has to be built and signed after this.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const archive = readFileSync(join(folder, 'release.tgz'));
  const sha256 = createHash('sha256').update(archive).digest('hex');
  const file = { target: 'any', url: `${origin}/release.tgz`, sha256, size: archive.length };
  const manifest = JSON.stringify({ version: '2.0.0', files: [file] });
  const signature = sign(null, Buffer.from(manifest), privateKey).toString('base64');
  files = { '/feed.json': manifest, '/feed.json.sig': signature, '/release.tgz': archive };
});
afterEach(() => {
  // `close` alone only stops new connections; one that `fetch` keeps alive would linger. The same
  // server listens again before the next test.
  server.close();
  server.closeAllConnections();
  rmSync(folder, { recursive: true });
});

const readFile = async () => findReleaseFile(await readVersionManifest(`${origin}/feed.json`, publicKey), 'any')!;

it('installs the release that the manifest names', async () => {
  const shares: number[] = [];
  await installVersion(await readFile(), join(folder, 'versions', '2.0.0'), {
    onProgress: (share) => shares.push(share),
  });
  expect(readFileSync(join(folder, 'versions', '2.0.0', 'main.js'), 'utf8')).toBe('new');
  expect(shares.at(-1)).toBe(1);
});

it('trusts no manifest that someone else signed or changed', async () => {
  // "3.0.0" still fits the manifest's schema, so it is the old signature that no longer matches.
  // The second address is refused before any request goes out.
  files['/feed.json'] = String(files['/feed.json']).replace('2.0.0', '3.0.0');
  await expect(readFile()).rejects.toThrow('signature');
  await expect(readVersionManifest('http://feed.example/feed.json', publicKey)).rejects.toThrow('Refused');
});

// The signed manifest keeps the size and hash of the real archive. The first change replaces the
// byte at offset 20 and keeps the length, so the size alone can't reveal it.
it.each([
  ['another file', (archive: Buffer) => Buffer.from(archive).fill(7, 20, 21)],
  ['more than was announced', (archive: Buffer) => Buffer.concat([archive, archive])],
  ['half a file', (archive: Buffer) => archive.subarray(0, 50)],
])('leaves nothing behind when it gets %s', async (_name, change) => {
  files['/release.tgz'] = change(files['/release.tgz'] as Buffer);
  const target = join(folder, 'versions', '2.0.0');
  await expect(installVersion(await readFile(), target)).rejects.toThrow('The download is');
  // The parent folder has to be empty too, so a leftover partial download or half-unpacked folder
  // would fail the test.
  expect([existsSync(target), readdirSync(join(folder, 'versions'))]).toEqual([false, []]);
});
