import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { pipeline, type Duplex } from 'node:stream';
import { createHttpServer } from '@velto/shared/utils/network/http-server';
import { messageOf } from '@velto/shared/utils/message-of';
import { mainLog } from '../../logger/index.ts';
import { openSecureSocket } from './secure-socket.ts';

export interface SocketRelay {
  /** A window adds `?to=` and the address of its server. */
  url: string;
  close(): void;
}

/**
 * Carries the windows' sockets to "wss:" servers. The browser could do so itself, but it learns of an accepted
 * certificate or another proxy only at its start, and would accept that certificate for every site.
 */
export async function startSocketRelay(): Promise<SocketRelay> {
  // Every program and web page on this machine can reach the port.
  const secretPath = `/${randomBytes(24).toString('base64url')}`;
  const server = createHttpServer((_request, response) => response.writeHead(404).end());
  server.on('upgrade', (request, window) => {
    window.on('error', () => window.destroy());
    const asked = URL.parse(request.url ?? '', 'ws://relay');
    const target = URL.parse(asked?.searchParams.get('to') ?? '');
    if (asked?.pathname !== secretPath || target?.protocol !== 'wss:') return void window.destroy();
    carry(request, window, target).catch((error: unknown) => {
      mainLog.warn(`[remote] No line to ${target.host}:`, messageOf(error));
      window.destroy();
    });
  });
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  return { url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}${secretPath}`, close: () => server.close() };
}

async function carry(request: IncomingMessage, window: Duplex, target: URL): Promise<void> {
  const remote = await openSecureSocket(target.href);
  // Cookies are those of 127.0.0.1, and none of the server's business.
  const { cookie: _cookie, ...headers } = { ...request.headers, host: target.host };
  const lines = Object.entries(headers).map(([name, value]) => `${name}: ${String(value)}\r\n`);
  remote.write(`GET ${target.pathname}${target.search} HTTP/1.1\r\n${lines.join('')}\r\n`);
  const closeBoth = (error: unknown) => error && [window, remote].forEach((side) => side.destroy());
  pipeline(window, remote, closeBoth);
  pipeline(remote, window, closeBoth);
}
