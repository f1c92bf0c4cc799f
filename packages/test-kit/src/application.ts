import { spawn } from 'node:child_process';
import { on, once } from 'node:events';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { chromium, type Page } from 'playwright-core';
import { WebSocket } from 'ws';
import { openDriverLine } from './driver-line.ts';
import type { TestHome } from './test-home.ts';

const ROOT = join(import.meta.dirname, '../../..');
const FROM_SOURCES = [process.execPath, join(ROOT, 'apps/desktop/src/main/index.js')];
/** A busy machine may take a minute for what takes a few seconds. */
const START_MS = 120_000;
const STEP_MS = 90_000;
/** What the first window shows until the application has a page for it. */
const START_PAGE = '/start.html';

export interface TestApplication {
  pid: number;
  /** The window that shows this workspace page; waits until there are so many. */
  window(index?: number): Promise<Page>;
  windows(): Page[];
  output(): string;
  /** Ends it as the system would at log-out. */
  quit(): Promise<void>;
  /** Ends it as a crash would; the browser follows by itself. */
  kill(): Promise<void>;
}

interface DebugTarget {
  type: string;
  url: string;
  webSocketDebuggerUrl: string;
}

/** An answer has an id, an event has none. */
interface DebugMessage {
  id?: number;
  result?: { result?: { value: string } };
  params?: { targetInfo?: DebugTarget };
}

/** As `env`, for windows that begin on the canvas as a user's do. */
export const ON_CANVAS = { VELTO_CLASSIC_MODE: '0' };

/**
 * Starts the whole desktop application in the given home, in classic mode, its windows in an invisible browser. Who
 * measures the start gets the first window earlier, but can't count on its `route`.
 */
export async function startApplication(
  home: TestHome,
  env: Record<string, string> = {},
  [program, ...words] = FROM_SOURCES,
  isMeasured = false,
): Promise<TestApplication> {
  // The browser of a killed run may still listen at the old port, and answer nothing any more.
  rmSync(portFile(home.configDir), { force: true });
  const browser = process.env.VELTO_BROWSER;
  const child = spawn(program!, words, {
    cwd: ROOT,
    env: {
      ...home.env,
      ...(browser && { VELTO_BROWSER: browser }),
      VELTO_BROWSER_DEBUG_PORT: '0',
      VELTO_CLASSIC_MODE: '1',
      ...env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const exited = once(child, 'exit');
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (chunk) => (output += chunk));

  const until = async <T>(what: string, look: () => T | undefined | Promise<T | undefined>): Promise<T> => {
    const end = Date.now() + START_MS;
    for (;;) {
      const found = await look();
      if (found !== undefined) return found;
      if (child.exitCode !== null || Date.now() > end) throw new Error(`The application shows no ${what}: ${output}`);
      await wait(10);
    }
  };
  const address = await until('page', () => addressOfShown(home.configDir, isMeasured).catch(() => undefined));
  const connection = await chromium.connectOverCDP(await openDriverLine(address));
  for (const context of connection.contexts()) context.setDefaultTimeout(STEP_MS);
  const windows = () =>
    connection
      .contexts()
      .flatMap((context) => context.pages())
      .filter((page) => isOurs(page.url()));
  const end = async (signal: NodeJS.Signals) => {
    child.kill(signal);
    await exited;
    await connection.close().catch(() => undefined);
  };
  return {
    pid: child.pid!,
    windows,
    window: (index = 0) => until(`window ${index + 1}`, () => windows()[index]),
    output: () => output,
    quit: () => end('SIGTERM'),
    kill: () => end('SIGKILL'),
  };
}

const isOurs = (url: string): boolean => url.startsWith('http') && !url.includes(START_PAGE);
const portFile = (configDir: string) => join(configDir, 'browser/app/DevToolsActivePort');

/**
 * Where the browser is driven, once the first window is at its page. A driver that connects during a navigation can
 * miss its end, and then waits for it before every step.
 */
async function addressOfShown(configDir: string, isMeasured: boolean): Promise<string | undefined> {
  const [port, path] = readFileSync(portFile(configDir), 'utf8').split('\n');
  const targets = (await (await fetch(`http://127.0.0.1:${port}/json/list`)).json()) as DebugTarget[];
  const page = targets.find(({ type, url }) => type === 'page' && isOurs(url));
  if (!page) return undefined;
  const socket = new WebSocket(page.webSocketDebuggerUrl);
  try {
    await once(socket, 'open');
    // The list already names an address that is still on its way.
    if (!isOurs(await evaluate(socket, 'location.href'))) return undefined;
    return isMeasured || (await firstWorkerEnded(socket)) ? `ws://127.0.0.1:${port}${path}` : undefined;
  } finally {
    socket.close();
  }
}

/**
 * Each page starts a worker that soon ends. A driver that connects at that moment can miss the end, and then waits for
 * ever for this worker's answer to a `route`.
 */
async function firstWorkerEnded(socket: WebSocket): Promise<boolean> {
  if ((await evaluate(socket, 'document.readyState')) !== 'complete') return false;
  // Names all workers before it is answered. Those that stay have a file of their own.
  const attach = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: 'worker' }] };
  const messages = await ask(socket, 'Target.setAutoAttach', attach);
  return !messages.some(({ params }) => params?.targetInfo?.url.startsWith('blob:'));
}

async function evaluate(socket: WebSocket, expression: string): Promise<string> {
  const [answer] = await ask(socket, 'Runtime.evaluate', { expression });
  return answer!.result!.result!.value;
}

/** What comes after a command, up to its answer. */
async function ask(socket: WebSocket, method: string, params: object): Promise<DebugMessage[]> {
  const messages: DebugMessage[] = [];
  socket.send(JSON.stringify({ id: 1, method, params }));
  for await (const [data] of on(socket, 'message')) {
    const message = JSON.parse(String(data)) as DebugMessage;
    messages.push(message);
    if (message.id) break;
  }
  return messages;
}
