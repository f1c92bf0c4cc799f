import { X509Certificate } from 'node:crypto';
import { WsRpcServer } from '@velto/server-core/transport/ws-rpc-server';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { makeSelfSigned } from '@velto/test-kit/web/self-signed';
import { expect, it, onTestFinished } from 'vitest';
import { connectToRemote } from './remote-call.ts';

it.each(['ws://far.invalid:9100', 'HTTP://far.invalid', 'ws://localhost.far.invalid'])(
  'sends no token in clear to %s',
  async (url) => {
    expect(await connectToRemote(url, 'token')).toEqual({ client: null, error: expect.stringContaining('Use wss://') });
  },
);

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
  client!.reconnectNow();
  await expect.poll(() => lost).toEqual([id]);
  expect(await client!.invoke('who')).toBe(id);
  client!.destroy();
});
