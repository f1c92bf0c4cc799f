import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import http from 'node:http';
import https from 'node:https';
import type { AddressInfo } from 'node:net';
import { pipeline, type Duplex } from 'node:stream';

/** Gives the address at which the library finds a socket of the platform. */
export type Route = (url: string) => Promise<string>;

/**
 * The library opens its socket itself and takes no proxy for it. So it is sent to a port of this machine, from which
 * the line goes on through the proxy. The port and its lines end with `closed`.
 */
export function startProxyRelay(proxy: string, closed: AbortSignal): Route {
  // Other programs can reach the port, and can't guess these paths.
  const targets = new Map<string, string>();
  const server = http.createServer((_request, response) => response.writeHead(404).end());
  server.on('upgrade', ({ url = '', headers }, library) => {
    library.on('error', () => library.destroy());
    const asked = URL.parse(url, 'http://relay');
    const target = URL.parse(targets.get(asked?.pathname ?? '') ?? '');
    if (!asked || !target) return void library.destroy();
    target.search = asked.search;
    carry(library, target, headers, proxy, closed);
  });
  const listening = once(server.listen({ port: 0, host: '127.0.0.1', signal: closed }).unref(), 'listening');

  return async (url) => {
    await listening;
    const origin = `ws://127.0.0.1:${(server.address() as AddressInfo | null)?.port}`;
    // The library stores the address that it was given, and asks for a way to that one, too.
    if (url.startsWith(`${origin}/`)) return url;
    const path = [...targets].find(([, known]) => known === url)?.[0] ?? `/${randomBytes(24).toString('base64url')}`;
    targets.set(path, url);
    return origin + path;
  };
}

function carry(library: Duplex, target: URL, headers: http.IncomingHttpHeaders, proxy: string, signal: AbortSignal) {
  const { Agent, request } = target.protocol === 'wss:' ? https : http;
  const agent = new Agent({ proxyEnv: { HTTP_PROXY: proxy, HTTPS_PROXY: proxy } });
  const address = target.href.replace(/^ws/, 'http');
  const asking = request(address, { agent, signal, headers: { ...headers, host: target.host } });
  library.on('close', () => asking.destroy());
  asking.on('error', () => library.destroy());
  asking.on('response', () => library.destroy());
  asking.on('upgrade', (answer, platform, head) => {
    const lines = Object.entries(answer.headers).map(([name, value]) => `${name}: ${String(value)}\r\n`);
    library.write(`HTTP/1.1 101 Switching Protocols\r\n${lines.join('')}\r\n`);
    library.write(head);
    pipeline(library, platform, library, () => [library, platform].forEach((side) => side.destroy()));
  });
  asking.end();
}
