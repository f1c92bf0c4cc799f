/*
 * Checks how the address of a server named for a run is read, and how its certificate is trusted.
 * The first two tables cover addresses that are taken and refused; the last test runs a real TLS
 * server that swaps its certificate between two visits.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:tls';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { makeSelfSigned } from '@velto/test-kit/web/self-signed';
import { expect, it, vi } from 'vitest';
import { mainLog } from '../../logger/index.ts';
import { readNamedServer, trustAtFirst } from './named-server.ts';
import { openSecureSocket } from './secure-socket.ts';

// Web addresses become socket addresses, spaces are trimmed and the parser adds the final slash.
// Without encryption only this machine is accepted. An empty value names no server, so there is no
// refusal either.
it.each([
  ['', undefined],
  ['wss://192.168.1.4:9100', 'wss://192.168.1.4:9100/'],
  ['https://far.example', 'wss://far.example/'],
  [' ws://localhost:9100 ', 'ws://localhost:9100/'],
  ['ws://127.0.0.1', 'ws://127.0.0.1/'],
  ['ws://[::1]:9100', 'ws://[::1]:9100/'],
])('%j names the server %s', (given, url) => {
  const named = readNamedServer({ VELTO_SERVER_URL: given });
  expect([named?.url, named?.refusal]).toEqual([url, undefined]);
});

// A host that merely begins with 'localhost' is still remote. 'far.example:9100' does parse, but
// with 'far.example:' as its scheme, so it fails the scheme check; 'nonsense' does not parse at
// all.
it.each([
  ['ws://192.168.1.4:9100', 'Use wss://'],
  ['http://localhost.example.com', 'Use wss://'],
  ['far.example:9100', 'far.example:9100 is no address of a server'],
  ['nonsense', 'nonsense is no address of a server'],
])('%s is refused, and why is told', (given, reason) => {
  expect(readNamedServer({ VELTO_SERVER_URL: given })?.refusal?.words).toContain(reason);
});

it('trusts a self-signed server, and nobody else under its name later', async () => {
  freshConfigFolder();
  const error = vi.spyOn(mainLog, 'error').mockReturnValue();
  // The client drops its connections at once, and a socket error without a listener would end the
  // test run.
  const server = createServer(makeSelfSigned(['far.example']), (socket) => socket.on('error', () => {}));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `wss://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  try {
    await trustAtFirst({ url });
    // Opened without a fingerprint, so it succeeds only because the first visit kept the key.
    (await openSecureSocket(url)).destroy();
    expect(error).not.toHaveBeenCalled();
    server.setSecureContext(makeSelfSigned(['far.example']));
    // Does not reject: the changed key is logged and the old one stays, so the next attempt still
    // reports a change.
    await trustAtFirst({ url });
    await expect(openSecureSocket(url)).rejects.toMatchObject({ certificate: { hasChanged: true } });
    expect(error).toHaveBeenCalledOnce();
  } finally {
    server.close();
  }
});
