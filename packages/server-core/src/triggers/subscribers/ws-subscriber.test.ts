/*
 * Checks the socket subscriber against servers on this machine: one that answers no ping, and a
 * proxy that only shows what it is asked for. The first test moves a fake clock past the heartbeat
 * and the retry delay, while the network traffic stays real. The second looks at the CONNECT
 * request alone and needs no real service.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setNetworkProxySettings } from '@velto/shared/config/proxy';
import { ensureFirstWorkspace } from '@velto/shared/config/first-run';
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
    getSecret: () => undefined,
    onFrame: async () => heard.resolve(),
  });
  // setImmediate stays real, as the loop below needs it to let socket events through.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  onTestFinished(() => {
    subscriber.destroy();
    vi.useRealTimers();
    server.close();
  });
  subscriber.initialize();
  await heard.promise;
  // Replaced before the clock moves, so that only a frame of the second connection can end the
  // wait below.
  heard = Promise.withResolvers();
  // The ping goes out at 30000 ms, and its deadline runs out 10000 ms later.
  vi.advanceTimersByTime(40_000);
  while (subscriber.getStatus().attempt === 0) await new Promise(setImmediate);
  expect(subscriber.getStatus()).toMatchObject({ lastError: 'The service stopped answering' });
  // The first retry comes after 1200 ms at most. Its timer is already set, because the count rises
  // in the same synchronous stretch.
  vi.advanceTimersByTime(2000);
  await heard.promise;
  expect(subscriber.getStatus().state).toBe('connected');
});

it('goes through the proxy of the settings', async () => {
  freshConfigFolder();
  ensureFirstWorkspace();
  const proxy = createServer().listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  setNetworkProxySettings({ enabled: true, httpProxy: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}` });
  const subscriber = new WsSubscriber({
    trigger: { id: 'socket', enabled: true, transport: 'subscription', url: 'wss://events.invalid/feed' },
    getSecret: () => undefined,
    onFrame: async () => {},
  });
  onTestFinished(() => {
    subscriber.destroy();
    setNetworkProxySettings({ enabled: false });
    proxy.close();
  });
  subscriber.initialize();
  // An .invalid name never resolves, so a request for it can only arrive by way of the proxy. The
  // port 443 checked below is the default for wss.
  const [request, socket] = await once(proxy, 'connect');
  socket.destroy();
  expect(request.url).toBe('events.invalid:443');
});
