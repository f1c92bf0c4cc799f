import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { browserFlags } from '../../apps/desktop/src/main/shell/chromium/browser-flags.ts';
import { startApplication } from '@velto/test-kit/application';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { chromium, type Page } from 'playwright-core';

const ROUNDS = 3;
const SETTLE_MS = 3000;

/** A program with windows, measured from outside. */
interface Running {
  pid: number;
  page: Page;
  openWindow(): Promise<unknown>;
  quit(): Promise<unknown>;
}

interface Measured {
  start: number;
  /** With one window and with three, all processes together. */
  megabytes: [one: number, three: number];
}

/** What the application costs on top of the browser that draws its windows, with an empty page in each. */
export default async function run(): Promise<string[]> {
  const ours: Measured[] = [];
  const bare: Measured[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await measure(startBareBrowser));
    ours.push(await measure(startOurs));
  }
  const row = (name: string, unit: string, pick: (measured: Measured) => number) => {
    const [own, raw] = [median(ours.map(pick)), median(bare.map(pick))];
    return `${name}: ${own.toFixed(0)} ${unit}, ${(own / raw).toFixed(1)} times the bare browser (${raw.toFixed(0)} ${unit})`;
  };
  return [
    row('start to a usable window', 'ms', ({ start }) => start),
    row('memory with one window', 'MB', ({ megabytes }) => megabytes[0]),
    row('memory with three windows', 'MB', ({ megabytes }) => megabytes[1]),
  ];
}

async function measure(startProgram: (home: TestHome) => Promise<Running>): Promise<Measured> {
  const home = makeTestHome();
  try {
    const began = performance.now();
    const program = await startProgram(home);
    await program.page.locator('input').first().waitFor();
    const start = performance.now() - began;
    await wait(SETTLE_MS);
    const one = megabytesOf(program.pid);
    await program.openWindow();
    await program.openWindow();
    await wait(SETTLE_MS);
    const three = megabytesOf(program.pid);
    await program.quit();
    return { start, megabytes: [one, three] };
  } finally {
    home.dispose();
  }
}

async function startOurs(home: TestHome): Promise<Running> {
  const application = await startApplication(home);
  const page = await application.window();
  const openWindow = async () => {
    const next = application.windows().length;
    await page.evaluate('desktopAPI.menuNewWindow()');
    await (await application.window(next)).locator('input').first().waitFor();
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
    openWindow: async () => (await context.newPage()).setContent('<input>'),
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

function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!;
}
