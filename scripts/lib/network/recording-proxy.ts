import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer as createHttpServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createHttpsServer } from 'node:https';
import { connect, type AddressInfo, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { zstdDecompressSync } from 'node:zlib';

export interface SeenRequest {
  host: string;
  path: string;
  headers: IncomingMessage['headers'];
  body: Record<string, unknown>;
}

/**
 * Port 0 lets the system choose a free one, which is known only after listening has begun.
 */
async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return (server.address() as AddressInfo).port;
}

/** One for every name; whoever asks must have been told to believe it. */
function makeCertificate() {
  // openssl writes its results to files, so they get a folder of their own that is gone again once
  // both are in memory.
  const folder = mkdtempSync(join(tmpdir(), 'velto-certificate-'));
  const [key, cert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')];
  const options = ['-x509', '-newkey', 'rsa:2048', '-nodes', '-days', '2', '-subj', '/CN=trial'];
  execFileSync('openssl', ['req', ...options, '-keyout', key, '-out', cert], { stdio: 'ignore' });
  const certificate = { key: readFileSync(key), cert: readFileSync(cert) };
  rmSync(folder, { recursive: true });
  return certificate;
}

async function readBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  const bytes = Buffer.concat(chunks);
  // Only zstd is unpacked; any other encoding is read as plain text. An empty body, as a GET has,
  // becomes an empty object.
  const text = (request.headers['content-encoding'] === 'zstd' ? zstdDecompressSync(bytes) : bytes).toString('utf8');
  return JSON.parse(text || '{}') as Record<string, unknown>;
}

/** A web proxy that stands in for every server behind it: it reads each request, refuses it and lets nothing out. */
export async function startRecordingProxy(onRequest: (request: SeenRequest) => void) {
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { url: path = '', headers } = request;
    // The body is awaited before `onRequest` is called, so the callback gets the whole request,
    // and the refusal goes out after it.
    onRequest({ host: headers.host ?? '', path, headers, body: await readBody(request) });
    response.writeHead(400, { 'content-type': 'application/json' }).end('{"error":{"message":"Only recorded"}}');
  };
  const servers = createHttpsServer(makeCertificate(), (request, response) => void answer(request, response));
  const port = await listen(servers);
  const proxy = createHttpServer();
  // The name in the request is left unused; the host that gets recorded comes from the headers
  // inside the tunnel.
  proxy.on('connect', (_request, socket) => {
    const inner = connect(port, '127.0.0.1', () => {
      // Sent once the inner connection stands, because the client begins its TLS handshake as soon
      // as it reads this.
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      inner.pipe(socket).pipe(inner);
    });
    // Each side takes the other down, since `pipe` doesn't pass errors on and an unhandled one
    // would end the process.
    inner.on('error', () => socket.destroy());
    socket.on('error', () => inner.destroy());
  });
  const url = `http://127.0.0.1:${await listen(proxy)}`;
  return {
    url,
    close() {
      // `close` alone refuses new connections but waits for active ones, which could keep the
      // process alive.
      for (const server of [proxy, servers]) {
        server.closeAllConnections();
        server.close();
      }
    },
  };
}
