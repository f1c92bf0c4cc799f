/*
 * Stands between a program and the providers it calls. The program opens a tunnel at the proxy,
 * which hands the socket to an HTTPS server in this process; that server notes the request and
 * answers it from `pages` or forwards it to a fake model. The proxy address, the certificate and
 * the browser's replacement are written into `home.env`, so a program has to be started with that
 * environment after this has finished.
 */
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, request, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { delimiter, join } from 'node:path';
import type { Duplex } from 'node:stream';
import type { FakeModelServer } from '../models/fake-model-server.ts';
import { startFakeOpenAi } from '../models/fake-openai-server.ts';
import { startFakeResponses } from '../models/fake-responses-server.ts';
import { makeSelfSigned } from './self-signed.ts';
import type { TestHome } from '../test-home.ts';

/**
 * These become the names in the certificate, so a client that checks it refuses other hosts. A
 * wildcard stands for one label: `*.openai.com` covers `auth.openai.com` but not
 * `eu.api.openai.com`, hence the second entry.
 */
const HOSTS = [
  'api.anthropic.com',
  'platform.claude.com',
  '*.openai.com',
  '*.api.openai.com',
  'chatgpt.com',
  'github.com',
  'api.github.com',
  'api.individual.githubcopilot.com',
  'auth.x.ai',
  'api.x.ai',
  '*.kimi.com',
];

export interface FakeInternet {
  /** JSON answers by host and path, such as "auth.x.ai/oauth2/token". Everything else goes to a fake model. */
  pages: Map<string, () => { status?: number; body: unknown }>;
  /**
   * Looked at when a tunnel is opened; one that is already open goes on working.
   */
  isOffline: boolean;
  /** Host and path of each request with the key or token that it carried, oldest first. */
  requests: { address: string; secret: string }[];
  /** What the application has asked the user's browser to show. */
  openedPages(): string[];
  close(): Promise<void>;
}

/**
 * Both directions are piped, so a streamed answer reaches the client piece by piece.
 */
function forward(incoming: IncomingMessage, response: ServerResponse, target: string): void {
  const onward = request(target, { method: incoming.method, headers: incoming.headers }, (answer) => {
    response.writeHead(answer.statusCode!, answer.headers);
    answer.on('error', () => response.destroy()).pipe(response);
  });
  // A client that leaves early also ends the request to the fake model, which can then notice the
  // break.
  response.on('close', () => onward.destroy());
  incoming.pipe(onward.on('error', () => response.destroy()));
}

/** A program in place of the user's browser, which only notes the address. */
function replaceBrowser({ path, env }: TestHome): () => string[] {
  const folder = join(path, 'bin');
  const log = join(path, 'opened-pages');
  mkdirSync(folder, { recursive: true });
  const script = `#!/bin/sh\nprintf '%s\\n' "$1" >> '${log}'\n`;
  for (const name of ['xdg-open', 'open']) writeFileSync(join(folder, name), script, { mode: 0o755 });
  // The folder goes first, so that these scripts are found before the system's own commands of the
  // same names.
  env.PATH = folder + delimiter + env.PATH;
  return () => (existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []);
}

/**
 * The providers at their real addresses, for whatever runs in this home: a proxy on loopback with a certificate that
 * only this home trusts. Nothing leaves the machine.
 */
export async function startFakeInternet(home: TestHome, anthropic: FakeModelServer): Promise<FakeInternet> {
  const [completions, responses] = await Promise.all([startFakeOpenAi(), startFakeResponses()]);
  const identity = makeSelfSigned(HOSTS);
  const sockets = new Set<Duplex>();
  // The handler uses `internet`, which is assigned further down. That works because requests
  // arrive after the proxy's port has been given out.
  const providers = createSecureServer(identity, (incoming, response) => {
    const { host, authorization, 'x-api-key': key } = incoming.headers;
    const { pathname, search } = new URL(incoming.url!, 'https://any');
    const address = host + pathname;
    // An `x-api-key` header wins over `authorization`. The word `Bearer` is cut off, and a request
    // with neither is noted with an empty secret.
    internet.requests.push({ address, secret: String(key ?? authorization?.replace('Bearer ', '') ?? '') });
    // The function is called anew for each request, so a test can let its answer change from one
    // to the next.
    const page = internet.pages.get(address)?.();
    // A page goes before the forwarding by path ending. What is left goes to the Anthropic fake,
    // without whatever stands before `/v1/`: `/coding/v1/messages` arrives as `/v1/messages`.
    if (page)
      response.writeHead(page.status ?? 200, { 'content-type': 'application/json' }).end(JSON.stringify(page.body));
    else if (pathname.endsWith('/responses')) forward(incoming, response, `${responses.url}/v1/responses`);
    else if (pathname.endsWith('/completions')) forward(incoming, response, `${completions.url}/v1/chat/completions`);
    else forward(incoming, response, anthropic.url + pathname.replace(/^.*(?=\/v1\/)/, '') + search);
  });
  const proxy = createServer((_request, response) => response.writeHead(502).end());
  proxy.on('connect', (_request, socket) => {
    // After CONNECT the HTTP server no longer looks after the socket, so it is kept here for
    // `close`. Without an error listener, a broken connection would bring the process down.
    sockets.add(socket.on('error', () => undefined));
    if (internet.isOffline) return void socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    // The client starts its TLS handshake once it has the 200, so that is written first. The HTTPS
    // server listens on no port and gets its connections from here.
    providers.emit('connection', socket);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');

  const certificate = join(home.path, 'fake-internet.pem');
  // Node reads extra certificates from a file named in the environment, when the process starts.
  writeFileSync(certificate, identity.cert);
  Object.assign(home.env, {
    HTTPS_PROXY: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`,
    NO_PROXY: 'localhost,127.0.0.1,.localhost',
    NODE_USE_ENV_PROXY: '1',
    NODE_EXTRA_CA_CERTS: certificate,
  });
  const internet: FakeInternet = {
    pages: new Map(),
    isOffline: false,
    requests: [],
    openedPages: replaceBrowser(home),
    async close() {
      // Open tunnels would otherwise outlive the proxy. The Anthropic fake came from the caller
      // and is left running.
      for (const socket of sockets) socket.destroy();
      proxy.close();
      await Promise.all([completions.close(), responses.close()]);
    },
  };
  return internet;
}
