/*
 * Checks whom openSecureSocket lets through, using a self-signed TLS server on 127.0.0.1. The
 * first test follows one origin through its stored key: refused, accepted by fingerprint, kept,
 * replaced and forgotten. The second puts an HTTP proxy in between that demands a login. Accepted
 * keys are stored in the configuration, so each test begins with a fresh folder.
 */
import { X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { createServer as createProxy } from 'node:http';
import { connect, type AddressInfo, type Server } from 'node:net';
import { createServer } from 'node:tls';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { setNetworkProxySettings } from '@velto/shared/config/proxy';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { makeSelfSigned } from '@velto/test-kit/web/self-signed';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { openSecureSocket } from './secure-socket.ts';
import { forgetServerKey } from './server-key.ts';

const identity = makeSelfSigned(['far.example']);
const fingerprint = new X509Certificate(identity.cert).fingerprint256;
/**
 * Only whether the line opens matters here, so it is closed at once.
 */
const reach = async (url: string, accepted?: string) => void (await openSecureSocket(url, accepted)).destroy();
/**
 * The client drops its lines abruptly; without a listener the resulting socket error would be
 * thrown and end the test run.
 */
const secureServer = () => createServer(identity, (socket) => socket.on('error', () => {}));

async function listen(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

beforeEach(() => {
  freshConfigFolder();
  ensureStoredConfig();
});

it('trusts the very certificate that the user accepted, as long as a workspace is on its server', async () => {
  const server = secureServer();
  const url = `wss://127.0.0.1:${await listen(server)}`;
  await expect(reach(url)).rejects.toMatchObject({ certificate: { fingerprint, hasChanged: false } });
  await reach(url, fingerprint);
  // The other address differs only in its path, so its origin is still in use and the key stays.
  // That is why the next line opens without a fingerprint.
  forgetServerKey(url, [`${url}/other`]);
  await reach(url);

  // The new certificate has another key, and the fingerprint passed is still that of the old one,
  // so neither check lets it in. `hasChanged` is true as long as a key is stored for the origin,
  // and false once it is forgotten.
  server.setSecureContext(makeSelfSigned(['far.example']));
  await expect(reach(url, fingerprint)).rejects.toMatchObject({ certificate: { hasChanged: true } });
  forgetServerKey(url, []);
  await expect(reach(url)).rejects.toMatchObject({ certificate: { hasChanged: false } });
});

it("goes through the user's proxy, and tells when that refuses", async () => {
  const port = await listen(secureServer());
  const proxy = createProxy().on('connect', ({ url, headers }, socket) => {
    // The address names no port, so the tunnel is asked for 443. The password stands as "p%40ss"
    // in the proxy's URL and must be decoded to "p@ss" before it goes into the header.
    const isWelcome = url === 'far.example:443' && headers['proxy-authorization'] === `Basic ${btoa('me:p@ss')}`;
    socket.on('error', () => {}).write(`HTTP/1.1 ${isWelcome ? '200 OK' : '407 Who'}\r\n\r\n`);
    // Whatever name was asked for, the tunnel ends at the local server, so "far.example" need not
    // exist.
    socket.pipe(connect(port, '127.0.0.1').on('error', () => {})).pipe(socket);
  });
  const address = `127.0.0.1:${await listen(proxy)}`;
  setNetworkProxySettings({ enabled: true, httpProxy: `http://me:p%40ss@${address}` });
  onTestFinished(() => setNetworkProxySettings({ enabled: false }));
  await reach('wss://far.example', fingerprint);
  setNetworkProxySettings({ enabled: true, httpProxy: `http://${address}` });
  await expect(reach('wss://far.example')).rejects.toThrow('407');
});
