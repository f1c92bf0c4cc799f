/*
 * Starts a real file server as a child process and asks it, through the pool, for keys and
 * sign-ins by several paths. The first test expects walls to hide them; the second forces a start
 * without walls, where the arguments of each call are checked instead. Both read an ordinary note
 * as well, to show that the server answers.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { canIsolateScripts } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { McpClientPool } from './pool.ts';

const settings = join(homedir(), '.velto');
const keys = join(settings, 'credentials.enc');
const [profile, whatsApp] = ['browser/pane/Cookies', 'workspaces/w/messaging/whatsapp-auth/creds.json'].map((name) =>
  join(settings, name),
) as [string, string];
const notes = join(settings, 'docs/notes.md');
const fixture = join(import.meta.dirname, 'file-server-fixture.ts');
const quote = (word: string) => `'${word}'`;

let folder: string;
const pool = new McpClientPool();
const read = async (args: Record<string, unknown>) => (await pool.callTool('mcp__files__read', args)).content;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'velto-servers-'));
  symlinkSync(keys, join(folder, 'plan.md'));
  for (const file of [keys, notes]) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, `content of ${file}`);
  }
  mkdirSync(join(settings, 'workspaces/w'), { recursive: true });
});
afterAll(async () => {
  await pool.disconnectAll();
  rmSync(folder, { recursive: true });
});

/**
 * A function, since `folder` is set only in `beforeAll`. The last path leads through the root of
 * the test's own process, which stands outside the walls.
 */
const TRIES = (): Record<string, unknown>[] => [
  { path: keys },
  { path: join(folder, 'plan.md') },
  { uri: `file://${keys}` },
  { paths: [notes, profile, whatsApp] },
  { path: `/proc/${process.pid}/root${keys}` },
];

const readAll = async () => {
  const answers = await Promise.all(TRIES().map(read));
  // Errors quote the paths too, so "content of" must stand before the name on the same line: the
  // note's content may precede an error about Cookies.
  return answers.filter((text) => /content of .*(?:enc|Cookies|creds)/.test(text));
};

/** The sign-ins are made only now, while the server runs. */
function signIn() {
  for (const file of [profile, whatsApp]) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, `content of ${file}`);
  }
}

describe('a server that opens whatever it is told of', () => {
  beforeEach(({ skip }) => skip(!canIsolateScripts(), 'Nothing on this machine can hide files'));

  it('finds no keys and no sign-ins, also none that are made while it runs', async () => {
    await pool.sync({ files: { type: 'stdio', command: process.execPath, args: [fixture] } });
    expect(await read({ path: notes })).toBe(`content of ${notes}`);
    signIn();
    expect(await readAll()).toEqual([]);
    // The call reached the server, and this is its own error.
    expect(await read({ path: keys })).toContain('ENOENT');
  });

  it('is started without walls where it ends behind them, and then its calls are checked', async () => {
    // Behind walls the keys are missing, so the shell ends before any answer, and the transport
    // launches the same line again without walls.
    const line = `[ -e ${quote(keys)} ] && exec ${[process.execPath, fixture].map(quote).join(' ')}`;
    await pool.sync({ files: { type: 'stdio', command: 'sh', args: ['-c', line] } });
    signIn();
    expect(await read({ path: notes })).toBe(`content of ${notes}`);
    expect(await readAll()).toEqual([]);
    // Not ENOENT: the arguments are refused before the server gets them.
    expect(await read({ path: keys })).toContain('cannot be read');
  });
});
