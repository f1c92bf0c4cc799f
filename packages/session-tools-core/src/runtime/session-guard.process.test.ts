/*
 * Runs real git and shell commands in a temporary session folder to check which repositories
 * survive a guarded script. One test sends scripts through guardSession and counts their notes.
 * The other kills a whole Node process in the middle of a script and leaves the cleaning to
 * settleKilledScript.
 */
import { execSync, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { guardSession, settleKilledScript } from './session-guard.ts';

/** A session whose data folder holds a repository of the user's. */
function setUp() {
  const session = mkdtempSync(join(tmpdir(), 'velto-guard-'));
  onTestFinished(() => rmSync(session, { recursive: true, force: true }));
  const data = join(session, 'data');
  mkdirSync(data);
  const run = (line: string) => execSync(line, { cwd: data, stdio: 'ignore' });
  // Made before any guard looks, so the survey lists "own" as read-only and the later search
  // leaves it out.
  run('git init own');
  const runScript = async (line: string) =>
    guardSession(session, data, ({ watch }) => watch(async () => ({ result: run(line) })));
  return { session, data, runScript, has: (name: string) => existsSync(join(data, name)) };
}

it('disarms every repository that a script has made, and no other', async () => {
  const { runScript, has } = setUp();
  const scripts = ['git init made', 'git init --bare deep/er', 'mkdir w && echo "gitdir: /x" > w/.GIT && chmod 0 w'];
  // All three start at once, but guardSession queues them by session path, so each is charged only
  // with its own repository: one note apiece.
  const runs = await Promise.all(scripts.map(runScript));
  expect(runs.map(({ notes }) => notes.length)).toEqual([1, 1, 1]);
  expect(['own/.git', 'made/.git', 'deep/er/HEAD', 'w/.GIT'].map(has)).toEqual([true, false, false, false]);
});

it('undoes the repository of a script whose application was killed, and no other', async () => {
  const { session, data, has } = setUp();
  const killed = `
    const { guardSession } = await import(${JSON.stringify(new URL('session-guard.ts', import.meta.url))});
    const [session, data] = process.argv.slice(1);
    await guardSession(session, data, ({ watch }) => watch(async () => {
      (await import('node:fs')).mkdirSync(data + '/made/.git', { recursive: true });
      process.kill(process.pid, 'SIGKILL');
    }));`;
  // SIGKILL lets no finally block run, so the note with the read-only folders stays in the session
  // folder for the next process to find.
  spawnSync(process.execPath, ['--input-type=module', '-e', killed, session, data]);
  expect(has('made/.git')).toBe(true);
  await settleKilledScript(session);
  expect(['own/.git', 'made/.git'].map(has)).toEqual([true, false]);
});
