import { once } from 'node:events';
import type { IncomingMessage, ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { pipeline } from 'node:stream';
import { createHttpServer } from './http-server.ts';

/** What a request is refused with. */
export class ProxyRefusal extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

interface LocalProxyOptions {
  /** Gives the line to the host and port of the address. */
  openLine(target: URL): Promise<Socket>;
  /** Without it every program of the machine may use the proxy. */
  password?: string;
}

const USER = 'velto';

/** A web proxy on loopback, whose lines lead where its owner says. Gives its address. */
export async function startLocalProxy({ openLine, password }: LocalProxyOptions): Promise<string> {
  const login = password && `Basic ${Buffer.from(`${USER}:${password}`).toString('base64')}`;
  const lineFor = async (request: IncomingMessage, address: string | undefined) => {
    if (login && request.headers['proxy-authorization'] !== login) throw new ProxyRefusal(407, 'Password required');
    const target = URL.parse(address ?? '');
    if (!target?.hostname) throw new ProxyRefusal(400, 'No address');
    return { target, line: await openLine(target) };
  };
  const server = createHttpServer((request, response) => {
    lineFor(request, request.url).then(
      ({ target, line }) => forward(request, response, target, line),
      (error: unknown) => refuse(response, error),
    );
  });
  server.on('connect', (request: IncomingMessage, client: Socket, head: Buffer) => {
    client.on('error', () => client.destroy());
    lineFor(request, `https://${request.url}`).then(
      ({ line }) => {
        client.write('HTTP/1.1 200 Connection Established\r\n\r\n');
        if (head.length > 0) line.write(head);
        const closeBoth = (error: unknown) => error && [client, line].forEach((side) => side.destroy());
        pipeline(client, line, closeBoth);
        pipeline(line, client, closeBoth);
      },
      (error: unknown) => {
        const asks = statusOf(error) === 407 ? 'Proxy-Authenticate: Basic realm="proxy"\r\n' : '';
        client.end(`HTTP/1.1 ${statusOf(error)} Refused\r\n${asks}Content-Length: 0\r\n\r\n`);
      },
    );
  });
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  const { port } = server.address() as AddressInfo;
  return `http://${password ? `${USER}:${password}@` : ''}127.0.0.1:${port}`;
}

const statusOf = (error: unknown): number => (error instanceof ProxyRefusal ? error.status : 502);

function refuse(response: ServerResponse, error: unknown): void {
  if (response.headersSent) return void response.destroy();
  const status = statusOf(error);
  const asks = status === 407 ? { 'proxy-authenticate': 'Basic realm="proxy"' } : {};
  const text = error instanceof ProxyRefusal ? error.message : 'The site cannot be reached.';
  response.writeHead(status, { 'content-type': 'text/plain; charset=utf-8', ...asks }).end(text);
}

/** Plain pages come whole instead of through a tunnel. */
function forward(asked: IncomingMessage, response: ServerResponse, target: URL, line: Socket): void {
  const { 'proxy-connection': _connection, 'proxy-authorization': _login, ...headers } = asked.headers;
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
  sent.on('error', (error) => refuse(response, error));
  response.on('close', () => sent.destroy());
  asked.pipe(sent);
}
