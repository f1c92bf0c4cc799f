import { createServer as createHttpServer } from 'node:http';
import type { AddressInfo, Server } from 'node:net';
import { makeSocksProxy } from '@velto/test-kit/web/socks-proxy';
import { ProxyAgent } from 'undici';
import { afterEach, expect, it } from 'vitest';
import { openSocksBridges, throughBridge } from './socks-bridge.ts';

const servers: Server[] = [];
afterEach(() => {
  for (const server of servers.splice(0)) server.close();
});

async function listen(server: Server): Promise<number> {
  servers.push(server);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return (server.address() as AddressInfo).port;
}

const read = async (proxy: string, url: string) => {
  const dispatcher = new ProxyAgent({ uri: proxy, proxyTunnel: false });
  // The library makes an error of this one answer.
  const response = await fetch(url, { dispatcher } as RequestInit).catch(({ cause }: Error) => String(cause));
  if (typeof response === 'string') return [Number(/\((\d+)\)/.exec(response)?.[1])];
  return [response.status, await response.text()];
};

it.each([
  ['socks5://ada:right@', 'site.invalid', 200],
  ['socks5://ada:wrong@', undefined, 407],
  ['socks4://ada@', 'ada site.invalid ', 200],
])('leads a web request through %s', async (login, name, status) => {
  const site = await listen(createHttpServer((request, response) => response.end(`${request.headers.host}`)));
  const asked: string[] = [];
  const address = `${login}127.0.0.1:${await listen(makeSocksProxy(site, asked))}`;
  await openSocksBridges(address, undefined, 'http://other.example');
  const bridge = throughBridge(address)!;
  expect(bridge).toMatch(/^http:/);
  const answer = await read(bridge, 'http://site.invalid/a');
  expect(answer[0]).toBe(status);
  expect(asked).toEqual(name ? [name] : []);
  if (status === 200) expect(answer[1]).toBe('site.invalid');
  // Another program of the machine would use the user's proxy.
  expect((await read(bridge.replace(/\/\/.*@/, '//'), 'http://site.invalid'))[0]).toBe(407);
});
