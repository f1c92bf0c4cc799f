import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { pipeline } from 'node:stream';
import { createHttpServer } from '@velto/shared/utils/network/http-server';
import { openTunnel, proxyFor } from '../../host/remote/secure-socket.ts';
import { addressesOf, isPrivateAddress, isPrivateHost } from './private-address.ts';

const CONNECT_TIMEOUT_MS = 20_000;
const REFUSAL = 'The user has not allowed this server to open pages of this machine or of its network.';

class Refusal extends Error {}

/**
 * The only way out of the browser windows that a remote server uses. Here every request passes, be it a redirect, one of
 * a frame or of a script, and the address that is checked is the one that is connected to.
 */
export async function startGuestGate(mayReach: (host: string) => boolean): Promise<string> {
  const server = createHttpServer((request, response) => void forward(request, response, mayReach));
  server.on('connect', (request, browser: Socket, head: Buffer) => {
    browser.on('error', () => browser.destroy());
    const target = URL.parse(`https://${request.url}`);
    const line = target ? openLine(target, mayReach) : Promise.reject(new Refusal(REFUSAL));
    line.then(
      (site) => {
        browser.write('HTTP/1.1 200 Connection Established\r\n\r\n');
        if (head.length > 0) site.write(head);
        const closeBoth = (error: unknown) => error && [browser, site].forEach((side) => side.destroy());
        pipeline(browser, site, closeBoth);
        pipeline(site, browser, closeBoth);
      },
      (error: unknown) => {
        browser.end(`HTTP/1.1 ${error instanceof Refusal ? '403 Forbidden' : '502 Bad Gateway'}\r\n\r\n`);
      },
    );
  });
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

async function openLine(target: URL, mayReach: (host: string) => boolean): Promise<Socket> {
  const { hostname, protocol } = target;
  if (!mayReach(hostname) && (await isPrivateHost(hostname))) throw new Refusal(REFUSAL);
  const signal = AbortSignal.timeout(CONNECT_TIMEOUT_MS);
  const proxy = proxyFor(target);
  if (proxy) return openTunnel(proxy, target, signal);
  const port = Number(target.port || (protocol === 'https:' ? 443 : 80));
  const addresses = await addressesOf(hostname);
  // Looked up once more, the name may lead elsewhere by now.
  if (!mayReach(hostname) && addresses.some(isPrivateAddress)) throw new Refusal(REFUSAL);
  let failure: unknown = new Error(`${hostname} was not found`);
  for (const host of addresses) {
    const socket = connect({ host, port });
    try {
      await once(socket, 'connect', { signal });
      return socket;
    } catch (error) {
      socket.on('error', () => {}).destroy();
      failure = error;
    }
  }
  throw failure;
}

/** Plain pages come whole instead of through a tunnel. */
async function forward(
  asked: IncomingMessage,
  response: ServerResponse,
  mayReach: (host: string) => boolean,
): Promise<void> {
  const refuse = (status: number, text: string) => {
    if (response.headersSent) response.destroy();
    else response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8' }).end(text);
  };
  try {
    const target = URL.parse(asked.url ?? '');
    if (target?.protocol !== 'http:') throw new Refusal(REFUSAL);
    const line = await openLine(target, mayReach);
    const { 'proxy-connection': _own, ...headers } = asked.headers;
    const { request } = process.getBuiltinModule('node:http');
    const sent = request({
      createConnection: () => line,
      method: asked.method,
      path: target.pathname + target.search,
      headers: { ...headers, host: target.host, connection: 'close' },
    });
    sent.on('response', (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers);
      pipeline(answer, response, () => {});
    });
    sent.on('error', () => refuse(502, 'The site did not answer.'));
    response.on('close', () => sent.destroy());
    asked.pipe(sent);
  } catch (error) {
    if (error instanceof Refusal) refuse(403, error.message);
    else refuse(502, 'The site cannot be reached.');
  }
}
