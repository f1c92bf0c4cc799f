import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { chromium, type Browser, type Page } from 'playwright-core';
import type { TestHome } from './test-home.ts';

const ROOT = join(import.meta.dirname, '../../..');
const FROM_SOURCES = [process.execPath, join(ROOT, 'apps/desktop/src/main/index.js')];
const START_MS = 45_000;
const STUCK_MS = 8000;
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

/** As `env`, for windows that begin on the canvas as a user's do. */
export const ON_CANVAS = { VELTO_CLASSIC_MODE: '0' };

/** Starts the whole desktop application in the given home, in classic mode, its windows in an invisible browser. */
export async function startApplication(
  home: TestHome,
  env: Record<string, string> = {},
  [program, ...words] = FROM_SOURCES,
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
  const connect = (): Promise<Browser> =>
    until('browser', async () => {
      const port = debugPort(home.configDir);
      if (!port) return undefined;
      return chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined);
    });
  let connection = await connect();
  const windows = () =>
    connection
      .contexts()
      .flatMap((context) => context.pages())
      .filter((page) => page.url().startsWith('http') && !page.url().includes(START_PAGE));
  const window = (index: number) => until(`window ${index + 1}`, () => windows()[index]);
  // A driver that connects in the middle of a navigation can miss its end, and then waits for it before every step.
  const reconnectIfStuck = async () => {
    if (await isDrivable(await window(0))) return;
    await connection.close();
    connection = await connect();
  };
  let checked: Promise<void> | undefined;
  const end = async (signal: NodeJS.Signals) => {
    child.kill(signal);
    await exited;
    await connection.close().catch(() => undefined);
  };
  return {
    pid: child.pid!,
    windows,
    window: (index = 0) => (checked ??= reconnectIfStuck()).then(() => window(index)),
    output: () => output,
    quit: () => end('SIGTERM'),
    kill: () => end('SIGKILL'),
  };
}

const isDrivable = (page: Page): Promise<boolean> =>
  page
    .locator('html')
    .waitFor({ state: 'attached', timeout: STUCK_MS })
    .then(
      () => true,
      () => false,
    );

const portFile = (configDir: string) => join(configDir, 'browser/app/DevToolsActivePort');

function debugPort(configDir: string): string | undefined {
  try {
    return readFileSync(portFile(configDir), 'utf8').split('\n')[0];
  } catch {
    return undefined;
  }
}
