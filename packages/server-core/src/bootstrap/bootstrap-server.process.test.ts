/*
 * Checks who may hold a configuration folder, and which tokens are accepted. Some tests start
 * whole servers that compete for one folder or follow a killed one; others call the lock and token
 * functions directly. The lock tests compare the process id in the lock file with the process
 * expected to own it.
 */
import { spawn } from 'node:child_process';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, it, onTestFinished, vi } from 'vitest';
import { acquireServerLock, lockFile, parseLockContent, releaseServerLock } from './lock-file.ts';
import { isSameToken, validateTokenEntropy } from './token.ts';

/** As on a drive with exFAT. */
const WITHOUT_LINKS = encodeURIComponent(`
  import fs, { promises } from 'node:fs';
  import { syncBuiltinESMExports } from 'node:module';
  const refuse = () => { throw Object.assign(new Error('EPERM: operation not permitted, link'), { code: 'EPERM' }); };
  fs.linkSync = fs.link = promises.link = refuse;
  syncBuiltinESMExports();`);

it.each([
  ['a configuration folder', {}],
  ['one on a drive without hard links', { NODE_OPTIONS: `--import=data:text/javascript,${WITHOUT_LINKS}` }],
])('lets one of several servers have %s, and keeps a damaged configuration aside', async (_kind, env) => {
  const home = makeTestHome();
  onTestFinished(home.dispose);
  // JSON that breaks off halfway, so it can't be parsed; the name in it is the mark by which
  // copies are found below.
  writeFileSync(join(home.configDir, 'config.json'), '{"workspaces": [{"name": "Precious"');
  // Started together so that they race for the lock. `allSettled` keeps the refusals, which are
  // part of the expected result.
  const starts = await Promise.allSettled([1, 2, 3].map(() => startTestServer(home, env)));
  const servers = starts.flatMap((start) => (start.status === 'fulfilled' ? [start.value] : []));
  try {
    expect(servers).toHaveLength(1);
    const reasons = starts.flatMap((start) => (start.status === 'rejected' ? [String(start.reason)] : []));
    for (const reason of reasons) expect(reason).toContain('Another server instance is already running');
    // The server is reached a moment before it notes where.
    await expect
      .poll(() => parseLockContent(readFileSync(join(home.configDir, '.server.lock'), 'utf8')))
      .toMatchObject({ pid: servers[0]!.pid, port: Number(new URL(servers[0]!.url).port) });
    // Looks for the content, so it doesn't matter what the copy is called.
    const copies = readdirSync(home.configDir).filter((name) =>
      readFileSafely(join(home.configDir, name)).includes('Precious'),
    );
    // Backups of each day are cleared away after a while; this one must stay.
    expect(copies.filter((name) => !name.includes('.bak-'))).toHaveLength(1);
  } finally {
    await Promise.all(servers.map((server) => server.stop()));
  }
  // A regular stop gives the lock back, unlike a kill.
  expect(readdirSync(home.configDir)).not.toContain('.server.lock');
});

it.runIf(process.platform === 'linux')("starts again when a stranger has a killed server's number", async () => {
  const home = makeTestHome();
  const lockPath = join(home.configDir, '.server.lock');
  const killed = await startTestServer(home);
  const lock = readFileSync(lockPath, 'utf8');
  await killed.kill();
  // Puts the id of the test's own process into the lock: it is surely alive, but isn't the server
  // that wrote the rest of the content.
  writeFileSync(lockPath, lock.replace(`:${killed.pid},`, `:${process.pid},`));
  const next = await startTestServer(home);
  await next.stop();
  home.dispose();
});

it.each([
  ['began after the lock was made', 60_000, true],
  ['made the lock', 0, false],
])('where only the start of a program is known, takes a lock over from one that %s: %s', (_who, age, isTaken) => {
  // Has the lock code judge the holder as it does on a platform other than Linux, whatever the
  // test runs on.
  vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  const holder = spawn('sleep', ['60']);
  onTestFinished(() => {
    holder.kill();
    releaseServerLock();
    rmSync(lockFile(), { force: true });
    vi.restoreAllMocks();
  });
  // With an age of 60,000 the lock claims to be a minute older than the `sleep` just spawned, so
  // that process can't have made it. With 0 the process was there first and may be the owner.
  writeFileSync(lockFile(), JSON.stringify({ pid: holder.pid, startedAt: Date.now() - age }));
  const acquire = () => acquireServerLock({ warn() {} });
  if (isTaken) acquire();
  else expect(acquire).toThrow('already running');
  // A refused attempt must also leave the holder's lock as it was.
  expect(parseLockContent(readFileSync(lockFile(), 'utf8'))?.pid).toBe(isTaken ? process.pid : holder.pid);
});

/**
 * The folder may hold subfolders, and reading one as a file throws; an empty text simply doesn't
 * match.
 */
function readFileSafely(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

// A token can be refused, accepted with a warning or accepted. Length alone isn't enough: 32 times
// the same letter is refused, while 16 mixed characters pass.
it.each([
  ['short', false, undefined],
  ['a'.repeat(32), false, undefined],
  ['ab'.repeat(10), true, expect.stringContaining('low entropy')],
  ['0123456789abcdef0123', true, expect.stringContaining('pattern')],
  ['Qwertyuiopasdfghjkl', true, expect.stringContaining('pattern')],
  ['garden-7garden-7garden-7', true, expect.stringContaining('pattern')],
  ['9f86d081884c7d65', true, undefined],
])('judges the token %s', (token, ok, warning) => {
  expect(validateTokenEntropy(token)).toMatchObject(warning ? { ok, warning } : { ok });
  expect(isSameToken(token, token)).toBe(true);
  // A token that merely begins with the right one must not pass.
  expect(isSameToken(`${token}x`, token)).toBe(false);
});
