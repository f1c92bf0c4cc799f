import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WebSocket } from 'ws';

it.skipIf(process.platform === 'win32')('finishes its shutdown when the signal comes twice', async () => {
  const home = makeTestHome();
  const server = await startTestServer(home);
  // A client makes the shutdown last.
  const client = await server.connect();
  onTestFinished(async () => {
    client.destroy();
    await server.kill();
    home.dispose();
  });
  const locks = () => readdirSync(home.configDir).filter((name) => name.endsWith('.lock'));
  expect(locks()).toHaveLength(1);

  process.kill(server.pid, 'SIGTERM');
  await vi.waitFor(() => expect(server.output()).toContain('Shutting down'), { timeout: 20_000 });
  await server.stop();
  expect(locks()).toEqual([]);
});

it("takes its token from the application's pages, and from no other", async () => {
  const home = makeTestHome();
  const server = await startTestServer(home);
  onTestFinished(async () => {
    await server.kill();
    home.dispose();
  });
  const answerTo = async (origin: string) => {
    const socket = new WebSocket(server.url, { origin });
    await once(socket, 'open');
    socket.send(JSON.stringify({ id: 'h', type: 'handshake', protocolVersion: '1.0', token: server.token }));
    const [answer] = await once(socket, 'message');
    socket.terminate();
    return JSON.parse(String(answer)).type;
  };
  expect(await answerTo('http://velto.localhost:2000')).toBe('handshake_ack');
  expect(await answerTo('https://shop.example')).toBe('error');
});
