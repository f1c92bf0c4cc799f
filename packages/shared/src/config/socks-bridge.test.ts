import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, connect, createServer, type Server, type Socket } from 'node:net';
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

/** Leads every line to one site, whatever is asked for, and notes what that was. */
function socksServer(site: number, asked: string[]): Server {
  const next = (socket: Socket) => new Promise<Buffer>((resolve) => socket.once('data', resolve));
  const join = (socket: Socket, answer: number[]) => {
    socket.write(Buffer.from(answer));
    socket.pipe(connect(site, '127.0.0.1')).pipe(socket);
  };
  return createServer(async (socket) => {
    socket.on('error', () => {});
    const first = await next(socket);
    if (first[0] === 4) {
      asked.push(first.subarray(8).toString().replaceAll('\0', ' '));
      return join(socket, [0, 90, 0, 0, 0, 0, 0, 0]);
    }
    socket.write(Buffer.of(5, 2));
    const login = (await next(socket)).subarray(1).toString();
    socket.write(Buffer.of(1, login.includes('right') ? 0 : 1));
    if (!login.includes('right')) return;
    const request = await next(socket);
    asked.push(request.subarray(5, -2).toString());
    join(socket, [5, 0, 0, 1, 0, 0, 0, 0, 0, 0]);
  });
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
  const address = `${login}127.0.0.1:${await listen(socksServer(site, asked))}`;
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
