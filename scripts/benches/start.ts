import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { browserFlags } from '../../apps/desktop/src/main/shell/chromium/browser-flags.ts';
import { startApplication } from '@velto/test-kit/application';
import { seedConnection } from '@velto/test-kit/server-process';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { chromium, type Page } from 'playwright-core';
import { median } from '../lib/median.ts';

const ROUNDS = 3;
const SETTLE_MS = 3000;

/** A program with windows, measured from outside. */
interface Running {
  pid: number;
  page: Page;
  openWindow(): Promise<Page>;
  quit(): Promise<unknown>;
}

interface Measured {
  start: number;
  /** With one window and with three, all processes together. */
  megabytes: [one: number, three: number];
}

/**
 * What the application costs on top of the browser that draws its windows, with an empty page in each. Both start as on
 * any day but the first, with what they keep from earlier starts.
 */
export default async function run(): Promise<string[]> {
  const ours: Measured[] = [];
  const bare: Measured[] = [];
  const [ourHome, bareHome] = [makeTestHome(), makeTestHome()];
  try {
    await seedConnection(ourHome, 'http://127.0.0.1:9');
    for (let round = 0; round <= ROUNDS; round++) {
      bare.push(await measure(startBareBrowser, bareHome));
      ours.push(await measure(startOurs, ourHome));
    }
  } finally {
    ourHome.dispose();
    bareHome.dispose();
  }
  const [firstOwn, firstBare] = [ours.shift()!, bare.shift()!];
  const row = (name: string, unit: string, pick: (measured: Measured) => number) => {
    const [own, raw] = [median(ours.map(pick)), median(bare.map(pick))];
    return `${name}: ${own.toFixed(0)} ${unit}, ${(own / raw).toFixed(1)} times the bare browser (${raw.toFixed(0)} ${unit})`;
  };
  return [
    row('start to a usable window', 'ms', ({ start }) => start),
    `the same for the very first start: ${firstOwn.start.toFixed(0)} ms, ${(firstOwn.start / firstBare.start).toFixed(1)} times`,
    row('memory with one window', 'MB', ({ megabytes }) => megabytes[0]),
    row('memory with three windows', 'MB', ({ megabytes }) => megabytes[1]),
  ];
}

async function measure(startProgram: (home: TestHome) => Promise<Running>, home: TestHome): Promise<Measured> {
  const began = performance.now();
  const program = await startProgram(home);
  await program.page.getByRole('textbox').first().waitFor();
  const start = performance.now() - began;
  await wait(SETTLE_MS);
  const one = megabytesOf(program.pid);
  const added = [await program.openWindow(), await program.openWindow()];
  await wait(SETTLE_MS);
  const three = megabytesOf(program.pid);
  // The next start brings back the windows that are open at the end.
  for (const page of added) await page.close();
  await program.quit();
  return { start, megabytes: [one, three] };
}

async function startOurs(home: TestHome): Promise<Running> {
  const application = await startApplication(home);
  const page = await application.window();
  const openWindow = async () => {
    const next = application.windows().length;
    await page.evaluate('desktopAPI.menuNewWindow()');
    const opened = await application.window(next);
    await opened.getByRole('textbox').first().waitFor();
    return opened;
  };
  return { pid: application.pid, page, openWindow, quit: () => application.quit() };
}

async function startBareBrowser(home: TestHome): Promise<Running> {
  const profileDir = join(home.path, 'profile');
  const flags = browserFlags({
    profile: 'app',
    profileDir,
    startUrl: '',
    visible: false,
    asRoot: process.getuid?.() === 0,
    debugPort: '0',
  })
    // The application talks over the pipe; here nobody would hold its other end.
    .filter((flag) => flag !== '--remote-debugging-pipe' && !flag.startsWith('--app='));
  rmSync(join(profileDir, 'DevToolsActivePort'), { force: true });
  const child = spawn(process.env['VELTO_BROWSER'] || 'chromium', [...flags, '--app=data:text/html,<input>'], {
    env: home.env,
    stdio: 'ignore',
  });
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
  for (;;) {
    try {
      return readFileSync(join(profileDir, 'DevToolsActivePort'), 'utf8').split('\n')[0]!;
    } catch {
      await wait(10);
    }
  }
}

/** Memory that processes share counts once over all of them. */
function megabytesOf(root: number): number {
  const processes = execFileSync('ps', ['-eo', 'pid=,ppid='], { encoding: 'utf8' })
    .trim()
    .split('\n')
    .map((line) => line.trim().split(/\s+/).map(Number) as [pid: number, parent: number]);
  const family = new Set([root]);
  // Children can have lower numbers than their parents, so one pass is not enough.
  for (let size = 0; size !== family.size;) {
    size = family.size;
    for (const [pid, parent] of processes) if (family.has(parent)) family.add(pid);
  }
  return [...family].reduce((sum, pid) => sum + proportionalKilobytes(pid), 0) / 1024;
}

function proportionalKilobytes(pid: number): number {
  try {
    return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? 0);
  } catch {
    return 0;
  }
}
