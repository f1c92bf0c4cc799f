import { createReadStream, readFileSync, statSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import type { IncomingMessage, RequestListener, Server, ServerResponse } from 'node:http';
import { dirname, extname, join, resolve, sep } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { APP_HOST_NAME } from '@velto/server-core/transport/window-origin';
import { replaceFile } from '@velto/shared/interceptor/replace-file';
import { imageTypesOf } from '@velto/shared/utils/content/file-types';
import { createHttpServer } from '@velto/shared/utils/network/http-server';

/** Of the application's windows. */
export const MAIN_PAGE = 'index.html';
/** A pane's browser begins with it, and is sent on to the pane's page, mostly within this time. */
export const START_PAGE = 'start.html';
const START_PAGE_DELAY_MS = 250;

/**
 * The rest of the application is loaded on this thread while the browser asks for the first page, and each further step
 * of an answer could wait for a part of it.
 */
const MOST_AT_ONCE = 2 ** 20;

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  ...imageTypesOf(['.svg', '.png', '.jpg', '.webp', '.ico']),
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.bcmap': 'application/octet-stream',
  '.onnx': 'application/octet-stream',
};

/** Answers a request with another page of ours. False when it has its answer already, and for the pages of others. */
export type SendOn = (url: string) => boolean;

export interface PageServer {
  /** The same at every start: what pages store in the browser hangs on it. */
  origin: string;
  /** The host and port that answer for the origin. The browser has to be told when another program holds its port. */
  servedAt: string;
  /** Completes when someone asks for this address the next time. */
  nextRequest(url: string): Promise<SendOn>;
  close(): void;
}

/** Where a new build puts the pages before it, for an application that still runs. */
export const earlierPagesOf = (folder: string): string => `${folder}-before`;

interface PageServerOptions {
  /** The built pages; nothing else is ever served, since every program on the machine can ask here. */
  folder: string;
  /** Keeps the port of the origin. */
  portFile: string;
}

export async function startPageServer({ folder, portFile }: PageServerOptions): Promise<PageServer> {
  const expected = new Map<string, PromiseWithResolvers<SendOn>>();
  const findPages = keepToBuild(folder);
  const handler: RequestListener = (request, response) => {
    expected.get(request.url ?? '')?.resolve((url) => {
      if (response.headersSent || response.destroyed || !url.startsWith(`${origin}/`)) return false;
      response.writeHead(302, { Location: url, 'Cache-Control': 'no-store' }).end();
      return true;
    });
    answer(findPages(), request, response).catch(() => response.destroy());
  };
  const remembered = readPort(portFile);
  const { port, servers } = (remembered && (await listen(handler, remembered))) || (await listenAnywhere(handler));
  if (!remembered) {
    await mkdir(dirname(portFile), { recursive: true });
    replaceFile(portFile, String(port));
  }
  const close = () => {
    for (const server of servers) server.close();
  };
  const origin = `http://${APP_HOST_NAME}:${remembered ?? port}`;
  const nextRequest = (url: string) => {
    const next = Promise.withResolvers<SendOn>();
    expected.set(url.slice(origin.length), next);
    return next.promise;
  };
  return { origin, servedAt: `${APP_HOST_NAME}:${port}`, nextRequest, close };
}

function readPort(file: string): number | null {
  try {
    const port = Number(readFileSync(file, 'utf8'));
    return Number.isInteger(port) && port > 1023 && port < 65_536 ? port : null;
  } catch {
    return null;
  }
}

interface Listening {
  port: number;
  servers: Server[];
}

/** Below the range from which systems lend ports to outgoing connections: one of those could hold it next time. */
async function listenAnywhere(handler: RequestListener): Promise<Listening> {
  for (let attempt = 0; attempt < 50; attempt++) {
    const listening = await listen(handler, 20_000 + Math.floor(Math.random() * 10_000));
    if (listening) return listening;
  }
  throw new Error('No port is free for the pages');
}

/**
 * The name stands for both loopback addresses and the browser tries either first, so the port must be ours on both:
 * another program on the other one would get our windows, with the token that is injected into them.
 */
async function listen(handler: RequestListener, port: number): Promise<Listening | null> {
  const servers: Server[] = [];
  for (const address of ['127.0.0.1', '::1']) {
    const server = createHttpServer(handler);
    const error = await new Promise<NodeJS.ErrnoException | null>((done) => {
      server.once('error', done);
      server.listen(port, address, () => done(null));
    });
    if (!error) servers.push(server.unref());
    if (error?.code !== 'EADDRINUSE' && error?.code !== 'EACCES') continue;
    for (const other of servers) other.close();
    return null;
  }
  return servers.length > 0 ? { port, servers } : null;
}

/**
 * After an update the pages are built anew while this process runs on. Newer ones would ask its bridge for what that
 * doesn't have, and no reload would bring the window back.
 */
function keepToBuild(folder: string): () => string {
  const earlier = earlierPagesOf(folder);
  const buildIn = (pages: string) => statSync(join(pages, 'index.html'), { throwIfNoEntry: false })?.mtimeMs;
  const ours = buildIn(folder);
  return () => (buildIn(folder) !== ours && buildIn(earlier) === ours ? earlier : folder);
}

async function answer(folder: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const file = servedFile(folder, request);
  if (file === resolve(folder, START_PAGE)) await delay(START_PAGE_DELAY_MS);
  const info = file ? statSync(file, { throwIfNoEntry: false }) : undefined;
  if (response.headersSent) return;
  if (!file || !info?.isFile()) return void response.writeHead(404).end();
  const hashed = file.startsWith(resolve(folder, 'assets') + sep);
  response.writeHead(200, {
    'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream',
    'Content-Length': info.size,
    'Cache-Control': hashed ? 'public, max-age=31536000, immutable' : 'no-cache',
    'X-Content-Type-Options': 'nosniff',
    'Referrer-Policy': 'no-referrer',
    'Cross-Origin-Resource-Policy': 'same-origin',
    // Other sites must not show our pages in a frame of theirs.
    'Content-Security-Policy': "frame-ancestors 'self'",
  });
  if (request.method === 'HEAD') return void response.end();
  if (info.size <= MOST_AT_ONCE) return void response.end(readFileSync(file));
  createReadStream(file)
    .on('error', () => response.destroy())
    .pipe(response);
}

/** Null for everything that is not a file below the folder, asked for under our own name. */
function servedFile(folder: string, { method, url = '/', headers }: IncomingMessage): string | null {
  if (method !== 'GET' && method !== 'HEAD') return null;
  // Another name that points to this machine would give a foreign site the pages as its own.
  if (headers.host?.split(':')[0] !== APP_HOST_NAME) return null;
  const parsed = URL.parse(url, 'http://pages');
  if (!parsed) return null;
  try {
    const file = resolve(folder, `.${decodeURIComponent(parsed.pathname)}`);
    return file.startsWith(resolve(folder) + sep) ? file : null;
  } catch {
    return null;
  }
}
