/*
 * Starts a whole server whose model can be reached only through a SOCKS proxy, sends one message
 * and checks that the answer arrives and that the proxy was asked for the model's name. What the
 * test opens goes onto a disposable stack, which closes it in reverse order, also after a failure:
 * clients and server first, then the proxy and the model behind it.
 */
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Workspace } from '@velto/shared/config/types';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { makeSocksProxy } from '@velto/test-kit/web/socks-proxy';
import { expect, it } from 'vitest';

// SOCKS5 can carry a user with a password, SOCKS4 only a user id, hence the two forms of login.
it.each([
  ['anthropic', 'socks5://ada:right@', startFakeAnthropic],
  ['openai', 'socks4://ada@', startFakeOpenAi],
] as const)('an agent that speaks %s reaches its model through %s', async (protocol, login, startModel) => {
  await using owned = new AsyncDisposableStack();
  const model = owned.adopt(await startModel(() => ({ text: 'Through the proxy.' })), (started) => started.close());
  const asked: string[] = [];
  const proxy = owned.adopt(makeSocksProxy(Number(new URL(model.url).port), asked), (server) => void server.close());
  // The port is read from `address()` below, which gives null until the server listens.
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const home = owned.adopt(makeTestHome(), ({ dispose }) => dispose());
  // Nothing but the proxy knows this name.
  await seedConnection(home, model.url.replace(/127\.0\.0\.1:\d+/, 'model.invalid'), protocol);
  const file = join(home.configDir, 'config.json');
  const httpProxy = `${login}127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const config = { ...JSON.parse(readFileSync(file, 'utf8')), networkProxy: { enabled: true, httpProxy } };
  // Written before the server starts, so that it finds the proxy in its config from the beginning.
  writeFileSync(file, JSON.stringify(config));

  const server = owned.adopt(await startTestServer(home), ({ stop }) => stop());
  // This connection only learns the id of the workspace; the one that hears the session's events
  // is opened for that workspace.
  const finder = await server.connect();
  const [workspace] = (await finder.invoke('workspaces:get')) as Workspace[];
  finder.destroy();
  const client = owned.adopt(await server.connect(workspace!.id), (connected) => connected.destroy());
  const texts: string[] = [];
  // Subscribed before the message is sent, or a quick 'complete' could be missed and the test
  // would wait until it times out.
  const ended = new Promise<void>((resolve) => {
    client.on('sessions:event', (event) => {
      const { type } = event as SessionEvent;
      texts.push(JSON.stringify(event));
      if (type === 'complete') resolve();
    });
  });
  const { id } = (await client.invoke('sessions:create', workspace!.id, {})) as { id: string };
  await client.invoke('sessions:sendMessage', id, 'Hello');
  await ended;
  expect(texts.join('\n')).toContain('Through the proxy.');
  expect(asked.join()).toContain('model.invalid');
});
