import { mkdirSync, rmSync } from 'node:fs';
import { type Server, type Socket, connect, createServer } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { dirname, join } from 'node:path';

export interface InstanceLock {
  release(): void;
}

const ANSWER_TIMEOUT = 2000;
/** The system cuts longer socket paths off. */
const LONGEST_SOCKET_PATH = 100;

export function instanceSocketPath(folder: string, platform: string = process.platform): string {
  if (platform === 'win32') return `\\\\.\\pipe\\${shortName(folder)}`;
  const path = join(folder, 'instance.sock');
  return path.length <= LONGEST_SOCKET_PATH ? path : join(tmpdir(), `${shortName(folder)}.sock`);
}

function shortName(folder: string): string {
  // Not imported: the browser's start would wait for it, and most systems never come here.
  const hash = process.getBuiltinModule('node:crypto').createHash('sha256');
  return `velto-${userInfo().username}-${hash.update(folder).digest('hex').slice(0, 16)}`;
}

/**
 * Makes this process the one instance of a folder. When another one runs already, it gets our arguments and the
 * answer is null.
 */
export async function takeInstanceLock(
  folder: string,
  argv: string[],
  onSecondInstance: (argv: string[]) => void,
): Promise<InstanceLock | null> {
  const path = instanceSocketPath(folder);
  if (process.platform !== 'win32') mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  for (let attempt = 0; attempt < 5; attempt++) {
    const server = await listen(path, onSecondInstance);
    if (server) return { release: () => server.close() };
    if (await handOver(path, argv)) return null;
    // The socket of an instance that was killed: nobody answers there, and it blocks the path.
    rmSync(path, { force: true });
  }
  throw new Error(`Another process holds ${path} and does not answer`);
}

function listen(path: string, onSecondInstance: (argv: string[]) => void): Promise<Server | null> {
  const server = createServer((socket) => readArguments(socket, onSecondInstance));
  return new Promise((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) => {
      if (error.code === 'EADDRINUSE') resolve(null);
      else reject(error);
    });
    server.listen(path, () => {
      // The lock alone keeps no process alive.
      server.unref();
      resolve(server);
    });
  });
}

function readArguments(socket: Socket, onSecondInstance: (argv: string[]) => void): void {
  let text = '';
  socket.setEncoding('utf8').on('data', (part: string) => {
    text += part;
    if (!text.endsWith('\n')) return;
    socket.end('ok');
    const argv: unknown = JSON.parse(text);
    if (Array.isArray(argv)) onSecondInstance(argv.filter((word) => typeof word === 'string'));
  });
  socket.on('error', () => {});
}

function handOver(path: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path, () => socket.write(`${JSON.stringify(argv)}\n`));
    socket.setTimeout(ANSWER_TIMEOUT, () => socket.destroy());
    let answered = false;
    socket.on('data', () => (answered = true));
    socket.on('error', () => {});
    socket.on('close', () => resolve(answered));
  });
}
