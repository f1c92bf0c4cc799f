/*
 * Starts real shells through the manager and looks at what its clients are sent. The sink puts
 * each push, output or exit, into one list; the tests type commands and poll that list until the
 * answer appears. Manager, list and home folder are new for each of these tests. The last test
 * needs no shell and checks where the scrollback is cut.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EventSink } from '@velto/server-core/transport/types';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { lastOf, SCROLLBACK_CAP } from './terminal-output.ts';
import { PtyManager } from './terminals.ts';

let manager: PtyManager;
let home: string;
let heard: { clientId: string; data?: string; exitCode?: number }[];

/**
 * Each call uses the id `t`, so a second one attaches to the running shell. `dumb` is there to be
 * overruled: the manager puts its own TERM last.
 */
const open = (clientId = 'a') =>
  manager.create('t', clientId, { shell: '/bin/sh', cwd: home, env: { HOME: home, ENV: '', TERM: 'dumb' } });
const textOf = (client: string) => heard.flatMap(({ clientId, data }) => (clientId === client && data) || []).join('');

describe.skipIf(process.platform === 'win32')('a terminal', () => {
  beforeEach(() => {
    home = mkdtempSync(join(tmpdir(), 'velto-terminal-'));
    heard = [];
    manager = new PtyManager();
    manager.setEventSink(
      ((_channel: string, target: object, payload: object) =>
        void heard.push({ clientId: '', ...target, ...payload })) as EventSink,
    );
  });
  afterEach(() => {
    manager.killAll();
    vi.unstubAllEnvs();
    rmSync(home, { recursive: true, force: true });
  });

  it('is one shell for all who open it, and a later view gets the past as a snapshot', async () => {
    vi.stubEnv('CLAUDECODE', '1');
    // Both calls look for the id after their import, and nothing is awaited between looking and
    // storing, so the second finds the shell of the first.
    const [first, twin] = await Promise.all([open(), open()]);
    expect(twin.pid).toBe(first.pid);
    // 80.7 columns are cut to 80 and 0 rows raised to 1; `stty size` prints rows first, hence `1
    // 80`.
    manager.resize('t', 80.7, 0);
    manager.write('t', 'echo "$TERM[$CLAUDECODE]$(stty size)"\n');
    await expect.poll(() => textOf('a')).toContain('xterm-256color[]1 80');
    expect((await open('b')).snapshot).toBe(textOf('a'));
    expect(textOf('b')).toBe('');
  });

  it('has neither the token of the server nor what the start set for Node', async () => {
    vi.stubEnv('VELTO_SERVER_TOKEN', 'secret');
    vi.stubEnv('npm_config_prefix', '/project');
    vi.stubEnv('NODE_OPTIONS', '--no-warnings');
    // Both project folders lie under `node_modules` and are dropped, which leaves `/usr/bin:/bin`
    // right behind the empty brackets.
    vi.stubEnv('PATH', '/project/node_modules/node/bin:/project/node_modules/.bin:/usr/bin:/bin');
    await open();
    manager.write('t', 'echo "[$VELTO_SERVER_TOKEN$npm_config_prefix$NODE_OPTIONS]$PATH"\n');
    await expect.poll(() => textOf('a')).toContain('[]/usr/bin:/bin');
  });

  it('is busy while a script of its own shell runs in front, and at rest before and after that', async () => {
    expect(await manager.isBusy('t')).toBe(false);
    await open();
    // The terminal echoes the typed line with the sum unsolved, so `rest 2` can come only from the
    // shell having run it.
    manager.write('t', 'echo "rest $((1 + 1))"\n');
    await expect.poll(() => textOf('a')).toContain('rest 2');
    expect(await manager.isBusy('t')).toBe(false);
    manager.write('t', `sh -c 'echo "work $((1 + 1))"; read line'\n`);
    await expect.poll(() => textOf('a')).toContain('work 2');
    expect(await manager.isBusy('t')).toBe(true);
    manager.write('t', '\n');
    await expect.poll(() => manager.isBusy('t')).toBe(false);
  });

  it('ends when it is killed, also if it ignores the hang-up', async () => {
    const { pid } = await open();
    manager.write('t', 'trap "" HUP; echo "deaf $((1 + 1))"\n');
    await expect.poll(() => textOf('a')).toContain('deaf 2');
    manager.kill('t');
    await vi.waitFor(() => expect(() => process.kill(pid!, 0)).toThrow('ESRCH'));
  });

  it('delivers a flood whole, in few pushes, before its end', async () => {
    await open();
    manager.write('t', 'seq 300000; exit 2\n');
    await expect.poll(() => heard.at(-1)?.exitCode).toBe(2);
    expect(textOf('a')).toContain('\r\n150000\r\n');
    // A push for each line would make 300,000.
    expect(heard.length).toBeLessThan(10_000);
  });

  it('holds up nobody while its program reads nothing of a long text', async () => {
    await open();
    manager.write('t', 'stty -echo; while [ ! -e go ]; do sleep 0.1; done; wc -l\n');
    const lines = 20_000;
    // 280,000 bytes, far more than a terminal takes while nobody reads, so the rest has to wait in
    // the queue of the input.
    manager.write('t', 'a pasted line\n'.repeat(lines));
    // Unless the text waits elsewhere, nothing here is reached before the program reads, and it never would.
    writeFileSync(join(home, 'go'), '');
    // Ctrl-D ends the input of `wc`. It waits in the same queue behind the text, so all lines are
    // counted first.
    manager.write('t', '\u0004');
    await expect.poll(() => textOf('a')).toContain(`${lines}\r\n`);
  });

  it('is not ended by the late end of the killed shell before it', async () => {
    const { pid } = await open();
    manager.kill('t');
    // The killed shell gave up its id at once, so this starts a second one while the first may
    // still be ending.
    const next = await open();
    await expect.poll(() => isRunning(pid!)).toBe(false);
    manager.write('t', 'echo $((6 * 7))\n');
    await expect.poll(() => textOf('a')).toContain('42');
    expect((await open()).pid).toBe(next.pid);
  });
});

/**
 * Signal 0 is not delivered: the call returns true while the process exists and throws once it is
 * gone.
 */
function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

it('cuts the scrollback at a line, or else between characters', () => {
  expect(lastOf(`${'x'.repeat(SCROLLBACK_CAP)}\nrest`)).toBe('rest');
  // Each of these characters takes two units, so the text is 2 × cap + 1 long and the cut falls at
  // cap + 1, an odd index between two halves. It moves on by one.
  expect(lastOf(`${'😀'.repeat(SCROLLBACK_CAP)}x`).isWellFormed()).toBe(true);
});
