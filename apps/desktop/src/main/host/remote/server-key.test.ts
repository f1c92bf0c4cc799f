/*
 * Checks that the first key seen for a self-signed server is kept, and that another key under the
 * same origin is turned down. The certificates come from the openssl program and lie with the key
 * file in one temporary folder, which is removed at the end. The remaining tests cover addresses
 * that yield no key and the form of the origin.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createServer } from 'node:tls';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { mainLog } from '../../logger/index.ts';
import { acceptedServerKey, normalizeOriginForCert } from './server-key.ts';

let folder: string;
beforeAll(() => (folder = mkdtempSync(join(tmpdir(), 'velto-key-'))));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * Makes a new key pair on each call, so two names stand for two different keys. The key is left
 * unencrypted (-nodes), as createServer gets no passphrase.
 */
function certificate(name: string): { key: Buffer; cert: Buffer } {
  const [key, cert] = [join(folder, `${name}.key`), join(folder, `${name}.crt`)];
  const words = '-x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2 -subj /CN=localhost'.split(' ');
  execFileSync('openssl', ['req', ...words, '-keyout', key, '-out', cert], { stdio: 'ignore' });
  return { key: readFileSync(key), cert: readFileSync(cert) };
}

/**
 * If the program is missing, spawnSync does not throw but returns a null status, and the test is
 * skipped.
 */
const canMakeCertificates = spawnSync('openssl', ['version']).status === 0;

it.skipIf(!canMakeCertificates)('accepts a self-signed server, and nobody else under its name later', async () => {
  const error = vi.spyOn(mainLog, 'error').mockReturnValue();
  const server = createServer(certificate('first'));
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const url = `wss://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const file = join(folder, 'keys.json');
  try {
    const key = await acceptedServerKey(url, file);
    // A SHA-256 hash has 32 bytes, which make 44 characters in base64: 43 and one "=" as padding.
    expect(key).toMatch(/^[\w+/]{43}=$/);
    expect(await acceptedServerKey(url, file)).toBe(key);
    // Same origin, other key: the answer is undefined and the change is logged once.
    server.setSecureContext(certificate('second'));
    expect(await acceptedServerKey(url, file)).toBeUndefined();
    expect(error).toHaveBeenCalledOnce();
  } finally {
    server.close();
  }
});

// The first two are no URLs, the third has no TLS and so no certificate, and at the last nobody is
// expected to answer.
it.each([undefined, 'no address', 'ws://localhost:9100', 'wss://127.0.0.1:1'])('needs no key for %s', async (url) => {
  expect(await acceptedServerKey(url, join(folder, 'none.json'))).toBeUndefined();
});

it('knows a WebSocket address under its https origin', () => {
  expect(normalizeOriginForCert('wss://example.com:9100/path')).toBe('https://example.com:9100');
});
