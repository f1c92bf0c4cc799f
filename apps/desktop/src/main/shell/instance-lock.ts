import { mkdirSync, rmSync } from 'node:fs';
import { type Server, type Socket, connect, createServer } from 'node:net';
import { tmpdir, userInfo } from 'node:os';
import { dirname, join } from 'node:path';

export interface InstanceLock {
  release(): void;
}

/** An instance that is just starting on a busy machine may need some seconds. */
const ANSWER_TIMEOUT = 10_000;
const TAKEN = 'ok';
/** The line then stays open until the other one may go ahead. */
const QUITTING = 'quitting';
const DEAD = 'dead';
const SILENT = 'silent';
/** In bytes. The system cuts longer socket paths off. */
const LONGEST_SOCKET_PATH = 100;

export function instanceSocketPath(folder: string, platform: string = process.platform): string {
  if (platform === 'win32') return `\\\\.\\pipe\\${shortName(folder)}`;
  const path = join(folder, 'instance.sock');
  return Buffer.byteLength(path) <= LONGEST_SOCKET_PATH ? path : join(tmpdir(), `${shortName(folder)}.sock`);
}

function shortName(folder: string): string {
  // Not imported: the browser's start would wait for it, and most systems never come here.
  const hash = process.getBuiltinModule('node:crypto').createHash('sha256');
  return `velto-${userInfo().username}-${hash.update(folder).digest('hex').slice(0, 16)}`;
}

/** Gets the arguments of a later start. False when this instance is quitting and can do nothing with them. */
export type OnSecondInstance = (argv: string[]) => boolean;

/**
 * Makes this process the one instance of a folder. When another one runs already, it gets our arguments and the
 * answer is null. The end of one that is quitting is waited for. One that keeps silent still holds the windows and the
 * files, and gets the arguments once it wakes up, so it keeps the lock.
 */
export async function takeInstanceLock(
  folder: string,
  argv: string[],
  onSecondInstance: OnSecondInstance,
  patience: number = ANSWER_TIMEOUT,
): Promise<InstanceLock | null> {
  const path = instanceSocketPath(folder);
  if (process.platform !== 'win32') mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const waiting = new Set<Socket>();
  for (let attempt = 0; attempt < 5; attempt++) {
    const server = await listen(path, (socket) => readArguments(socket, onSecondInstance, waiting));
    if (server) {
      const release = () => {
        server.close();
        for (const socket of waiting) socket.destroy();
      };
      return { release };
    }
    const answer = await handOver(path, argv, patience);
    if (answer === TAKEN) return null;
    if (answer === SILENT) break;
    // The socket of an instance that was killed: nobody answers there, and it blocks the path.
    if (answer === DEAD) rmSync(path, { force: true });
  }
  // All texts come with it, and the browser's start would wait for them.
  const { engineError } = await import('@velto/shared/i18n/say');
  throw engineError('engine.server.notAnswering');
}

function listen(path: string, answer: (socket: Socket) => void): Promise<Server | null> {
  const server = createServer(answer);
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

function readArguments(socket: Socket, onSecondInstance: OnSecondInstance, waiting: Set<Socket>): void {
  let text = '';
  socket.setEncoding('utf8').on('data', (part: string) => {
    text += part;
    if (!text.endsWith('\n')) return;
    if (onSecondInstance(JSON.parse(text) as string[])) return socket.end(TAKEN);
    waiting.add(socket);
    socket.write(QUITTING);
  });
  socket.on('error', () => {});
}

function handOver(path: string, argv: string[], patience: number): Promise<string> {
  return new Promise((resolve) => {
    const socket = connect(path, () => socket.write(`${JSON.stringify(argv)}\n`));
    const giveUp = () => {
      resolve(SILENT);
      socket.destroy();
    };
    socket.setTimeout(patience, giveUp);
    let answer = '';
    socket.setEncoding('utf8').on('data', (text: string) => {
      answer += text;
      if (answer === QUITTING) socket.setTimeout(0);
    });
    // Nobody listens. A line that only breaks was to an instance that ended in this moment.
    socket.on('error', (error: NodeJS.ErrnoException) => error.code === 'ECONNREFUSED' && resolve(DEAD));
    socket.on('close', () => resolve(answer));
  });
}
