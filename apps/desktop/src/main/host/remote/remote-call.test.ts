import { X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { makeSelfSigned } from '@velto/test-kit/web/self-signed';
import { expect, it, onTestFinished, vi } from 'vitest';
import { connectToRemote } from './remote-call.ts';

// The capitals in "HTTP:" and the leading "localhost" of a foreign name are there to catch a check
// that compares only the beginning of the text.
it.each(['ws://far.invalid:9100', 'HTTP://far.invalid', 'ws://localhost.far.invalid'])(
  'sends no token in clear to %s',
  async (url) => {
    expect(await connectToRemote(url, 'token')).toEqual({ client: null, error: expect.stringContaining('Use wss://') });
  },
);

it('tells of a server that says nothing that it did not answer in time', async () => {
  // Accepts the connection and reads what comes, but writes nothing, so the WebSocket handshake
  // stays open until the timeout.
  const server = createServer((socket) => socket.resume()).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  // Faked only once the server is listening, and only these two: the sockets still need the real
  // event loop.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const connecting = connectToRemote(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`, 'token');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(await connecting).toEqual({ client: null, error: 'Connection timeout after 10000ms' });
});

it('calls a server whose certificate was accepted, also after its line was cut', async () => {
  freshConfigFolder();
  ensureStoredConfig();
  const tls = makeSelfSigned(['far.example']);
  const lost: string[] = [];
  const server = new WsRpcServer({ tls, requireAuth: false, onClientDisconnected: (id) => lost.push(id) });
  server.handle('who', ({ clientId }) => clientId);
  await server.listen();
  onTestFinished(() => server.close());
  const url = `wss://127.0.0.1:${server.port}`;
  expect(await connectToRemote(url, '')).toMatchObject({ client: null, certificate: { hasChanged: false } });
  const { client } = await connectToRemote(url, '', undefined, new X509Certificate(tls.cert).fingerprint256);
  const id = await client!.invoke('who');
  // The poll waits until the server itself has noticed the loss. Only then does the next call
  // prove that a new line is opened, under the same client id.
  client!.reconnectNow();
  await expect.poll(() => lost).toEqual([id]);
  expect(await client!.invoke('who')).toBe(id);
  client!.destroy();
});
