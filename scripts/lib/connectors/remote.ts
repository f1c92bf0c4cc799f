/*
 * Starts MCP servers as child processes on free local ports and hands each back once it answers
 * over HTTP. Both exported functions pick the ports, pass them on through the environment and
 * leave the rest to `start`. Whoever receives a `RemoteServer` owns its process and ends it by
 * disposing of it.
 */
import { spawn } from 'node:child_process';
import { createServer, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import { settle } from '../settle.ts';

const EXAMPLE = join(
  import.meta.dirname,
  '../../../node_modules/@modelcontextprotocol/sdk/dist/esm/examples/server/simpleStreamableHttp.js',
);

async function freePort(): Promise<string> {
  const server = createServer();
  // Port 0 lets the system choose; closing the server again frees the port for the program that is
  // started next.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return String(port);
}

export interface RemoteServer extends Disposable {
  origin: string;
}

async function start(program: string, args: string[], env: Record<string, string>, port: string) {
  // The child inherits nothing but PATH, so settings of the calling shell can't change how it
  // behaves.
  const child = spawn(process.execPath, [program, ...args], {
    env: { PATH: process.env.PATH, ...env },
    stdio: 'ignore',
  });
  const origin = `http://localhost:${port}`;
  const server: RemoteServer = { origin, [Symbol.dispose]: () => void child.kill() };
  // Any response will do, even a 401 or 404, because `fetch` rejects only when no response comes.
  await settle(() =>
    fetch(origin).then(
      () => undefined,
      () => `${program} doesn't answer`,
    ),
  );
  return server;
}

/** The protocol's own example. With "--oauth" it wants a sign-in, with "--oauth-strict" a token made for it alone. */
export async function startExample(...args: string[]): Promise<RemoteServer> {
  const [port, authPort] = [await freePort(), await freePort()];
  return start(EXAMPLE, args, { MCP_PORT: port, MCP_AUTH_PORT: authPort }, port);
}

/** A server that speaks only the older way, over a stream of events. */
export async function startStreamServer(program: string): Promise<RemoteServer> {
  const port = await freePort();
  return start(program, ['sse'], { PORT: port }, port);
}
