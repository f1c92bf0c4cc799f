import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, onTestFinished, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { WsSubscriber } from './ws-subscriber.ts';

it('gives up a socket that answers no ping, and connects again', async () => {
  freshConfigFolder();
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0, autoPong: false });
  await once(server, 'listening');
  server.on('connection', (socket) => socket.send('{}'));
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  let heard = Promise.withResolvers<void>();
  const subscriber = new WsSubscriber({
    trigger: { id: 'socket', enabled: true, transport: 'subscription', url },
    getSecret: async () => undefined,
    onFrame: async () => heard.resolve(),
  });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  onTestFinished(() => {
    subscriber.destroy();
    vi.useRealTimers();
    server.close();
  });
  subscriber.initialize();
  await heard.promise;
  heard = Promise.withResolvers();
  vi.advanceTimersByTime(40_000);
  while (subscriber.getStatus().attempt === 0) await new Promise(setImmediate);
  expect(subscriber.getStatus()).toMatchObject({ lastError: 'The service stopped answering' });
  vi.advanceTimersByTime(2000);
  await heard.promise;
  expect(subscriber.getStatus().state).toBe('connected');
});
