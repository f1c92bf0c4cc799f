import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { startApplication } from '@velto/test-kit/application';
import type { TestHome } from '@velto/test-kit/test-home';
import { chromium, type Page } from 'playwright-core';
import { familyOf } from './process-family.ts';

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
  // Those of the application would make the yardstick as long as what is measured.
  const flags = ['--headless=new', '--no-first-run', '--remote-debugging-port=0', '--window-size=1400,900'];
  // Chromium refuses to run as root with its sandbox.
  if (process.getuid?.() === 0) flags.push('--no-sandbox');
  rmSync(join(profileDir, 'DevToolsActivePort'), { force: true });
  const child = spawn(
    process.env['VELTO_BROWSER'] || 'chromium',
    [...flags, `--user-data-dir=${profileDir}`, '--app=data:text/html,<input autofocus>'],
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
