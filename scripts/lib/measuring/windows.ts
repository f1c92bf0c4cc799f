import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { startApplication } from '@velto/test-kit/application';
import type { TestHome } from '@velto/test-kit/test-home';
import { chromium, type Page } from 'playwright-core';
import { familyOf } from './process-family.ts';
import { browserFlags, NETWORK_IN_PROCESS } from '../../../apps/desktop/src/main/shell/chromium/browser-flags.ts';

/** A program with windows, measured from outside. */
export interface Running {
  pid: number;
  page: Page;
  openWindow(): Promise<Page>;
  quit(): Promise<unknown>;
}

export async function startOurs(home: TestHome, env?: Record<string, string>, command?: string[]): Promise<Running> {
  const application = await startApplication(home, env, command, true);
  const page = await application.window();
  const openWindow = async () => {
    const next = application.windows().length;
    await page.evaluate('desktopAPI.menuNewWindow()');
    const opened = await application.window(next);
    await opened.getByRole('textbox').first().waitFor();
    return opened;
  };
  const quit = async () => {
    const family = familyOf(application.pid);
    await application.quit();
    // npm ends before the application that it has started, which would be in the way of what is measured next.
    while (family.some((pid) => existsSync(`/proc/${pid}`))) await wait(20);
  };
  return { pid: application.pid, page, openWindow, quit };
}

/** What draws the application's windows, with an empty page in each. */
export async function startBareBrowser(home: TestHome): Promise<Running> {
  const profileDir = join(home.path, 'profile');
  const flags = browserFlags({
    profile: 'app',
    profileDir,
    startUrl: '',
    servedAt: '',
    visible: false,
    asRoot: process.getuid?.() === 0,
    debugPort: '0',
  })
    // The application talks over the pipe; here nobody would hold its other end.
    .filter((flag) => flag !== '--remote-debugging-pipe' && !flag.startsWith('--app='))
    // The yardstick keeps the processes that the browser has by itself.
    .map((flag) => flag.replace(NETWORK_IN_PROCESS, ''));
  rmSync(join(profileDir, 'DevToolsActivePort'), { force: true });
  const child = spawn(
    process.env['VELTO_BROWSER'] || 'chromium',
    [...flags, '--app=data:text/html,<input autofocus>'],
    {
      env: home.env,
      stdio: 'ignore',
    },
  );
  const port = await debugPort(profileDir);
  const connection = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const context = connection.contexts()[0]!;
  const page = context.pages()[0] ?? (await context.waitForEvent('page'));
  return {
    pid: child.pid!,
    page,
    async openWindow() {
      const opened = await context.newPage();
      await opened.setContent('<input>');
      return opened;
    },
    async quit() {
      const ended = once(child, 'exit');
      child.kill();
      await ended;
      await connection.close().catch(() => {});
    },
  };
}

async function debugPort(profileDir: string): Promise<string> {
  const file = join(profileDir, 'DevToolsActivePort');
  for (;;) {
    // The file is there a moment before its text.
    const port = existsSync(file) && /^(\d+)\n/.exec(readFileSync(file, 'utf8'))?.[1];
    if (port) return port;
    await wait(10);
  }
}
