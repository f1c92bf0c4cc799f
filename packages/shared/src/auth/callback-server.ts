import type { IncomingMessage, RequestListener, Server, ServerResponse } from 'node:http';
import { engineError, say } from '../i18n/say.ts';
import { createHttpServer } from '../utils/network/http-server.ts';
import type { AppType } from './callback-page-html.ts';
import { generateCallbackPage } from './callback-page.ts';

const START_PORT = 6477;
const MAX_PORT_ATTEMPTS = 100;
const DEFAULT_PATHS = ['/callback', '/oauth/callback'];
const EARLIER_PAGE = 'This page belongs to an earlier attempt. Use the page that was opened last.';
const LOOPBACK = ['127.0.0.1', '::1'];

interface CallbackServerOptions {
  /** Exactly this port; without it the first free one of a fixed range. */
  port?: number;
  callbackPaths?: readonly string[];
  /** Leads from the page back into the application. */
  deeplinkUrl?: string;
  appType?: AppType;
  /** In place of the usual range. */
  ports?: PortRange;
  /** In place of the usual answer to the redirect. */
  respond?(query: Record<string, string>): { status: number; page: string };
}

interface PortRange {
  first: number;
  last: number;
}

export class NoFreePortError extends Error {}

export interface CallbackServer {
  /** Without a path. */
  url: string;
  /** The first redirect with a state, or with an error. Fails when the server is closed before. */
  promise: Promise<{ query: Record<string, string> }>;
  /** From now on a redirect with another state is turned away, and the wait goes on. */
  expect(state: string): void;
  close(): void;
}

/** Catches the redirect with which a provider's sign-in page sends the browser back to this machine. */
export async function createCallbackServer(options: CallbackServerOptions = {}): Promise<CallbackServer> {
  let respond: RequestListener | undefined;
  const { servers, port } = await bindFirstFree(options, (...request) => respond?.(...request));
  const { promise, resolve, reject } = Promise.withResolvers<{ query: Record<string, string> }>();
  // Not everybody who closes has waited.
  promise.catch(() => {});
  const close = () => {
    for (const server of servers) server.close();
    reject(new Error('The callback server was closed'));
  };
  const url = `http://localhost:${port}`;
  let expectedState: string | undefined;
  const paths = new Set(options.callbackPaths ?? DEFAULT_PATHS);
  for (const server of servers) server.on('error', reject);
  respond = (request: IncomingMessage, response: ServerResponse) => {
    try {
      const target = new URL(request.url ?? '/', url);
      if (!paths.has(target.pathname)) {
        answer(response, 404, 'Not found');
        return;
      }
      const query = Object.fromEntries(target.searchParams);
      // Who clicked twice has two pages open, and may answer the older one first. Any page can ask without a state.
      const isOurs = query.state ? !expectedState || query.state === expectedState : Boolean(query.error);
      if (!isOurs) {
        answer(response, 400, pageFor({ error: EARLIER_PAGE }, options));
        return;
      }
      const { status, page } = options.respond?.(query) ?? { status: 200, page: pageFor(query, options) };
      answer(response, status, page);
      resolve({ query });
      close();
    } catch (error) {
      const errorDetail = error instanceof Error ? error.message : 'Internal Server Error';
      answer(response, 500, generateCallbackPage({ title: 'Error', isSuccess: false, errorDetail }));
      reject(error);
      close();
    }
  };
  return { url, promise, expect: (state) => void (expectedState = state), close };
}

function pageFor(query: Record<string, string>, { appType, deeplinkUrl }: CallbackServerOptions): string {
  const isSuccess = Boolean(query.code) && !query.error;
  return generateCallbackPage({
    title: query.error ? say('engine.signIn.page.failedTitle').words : say('engine.signIn.page.doneTitle').words,
    isSuccess,
    errorDetail: query.error_description || query.error,
    appType,
    deeplinkUrl: isSuccess ? deeplinkUrl : undefined,
  });
}

function answer(response: ServerResponse, status: number, body: string): void {
  response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' }).end(body);
}

async function bindFirstFree(
  { port: fixedPort, ports }: CallbackServerOptions,
  respond: RequestListener,
): Promise<{ servers: Server[]; port: number }> {
  const { first, last } = ports ?? { first: START_PORT, last: START_PORT + MAX_PORT_ATTEMPTS - 1 };
  for (let port = fixedPort ?? first; port <= (fixedPort ?? last); port++) {
    const servers = await listenOnLoopback(port, respond);
    if (servers) return { servers, port };
  }
  if (fixedPort !== undefined) throw engineError('engine.signIn.portInUse', { port: fixedPort });
  throw new NoFreePortError(`No available port found in range ${first}-${last}`);
}

/**
 * A browser may look for "localhost" under either address, and would bring the code to another program that has the
 * port on the one. Nothing when the port is taken.
 */
async function listenOnLoopback(port: number, respond: RequestListener): Promise<Server[] | undefined> {
  const servers: Server[] = [];
  let failure: unknown;
  for (const host of LOOPBACK) {
    const server = createHttpServer(respond);
    try {
      await new Promise<void>((resolve, reject) => {
        server.once('error', reject).listen(port, host, resolve);
      });
      servers.push(server);
    } catch (error) {
      const isTaken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE';
      if (isTaken) {
        for (const open of servers) open.close();
        return undefined;
      }
      // Many systems have only one of the two.
      failure = error;
    }
  }
  if (servers.length === 0) throw failure;
  return servers;
}
