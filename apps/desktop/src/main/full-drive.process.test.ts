/*
 * Runs real writers in processes of their own, on a drive that refuses them, and looks at what is
 * left on disk. A shell limit on file size plays the full drive: with 0 a file takes nothing, with
 * 1 it takes a single block, so that a write can break off halfway. A read-only mount plays the
 * other kind of drive. The scripts are passed as text and run in the folder of this test, from
 * where their relative imports are found; each test has a home folder of its own.
 */
import { execFile, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { OWN_FOLDER } from '@velto/core/paths';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, test } from 'vitest';

/** A limit on the size of files refuses a write as a full drive does: the file is opened, and takes nothing. */
const WITHOUT_ROOM = 'trap "" XFSZ; ulimit -f 0; exec "$0" --input-type=module -e "$1"';

/**
 * The key names a file that is there beforehand, the value is a script that finds the folder in
 * `home`. The script of `used.lock` asks for `new.lock` instead, so there it is the list of files
 * that tells whether a lock was left behind.
 */
const WRITERS = {
  'meta/claude-usage.json': `
    import { UsageLedger } from '@velto/shared/agent/claude/turn/usage-ledger';
    new UsageLedger(home).takeTurn({ costUsd: 1 }, 0);`,
  'Default/Preferences': `
    import { preparePreferences } from './shell/chromium/profile-preferences.ts';
    preparePreferences(home);`,
  port: `
    import { startPageServer } from './shell/page-server.ts';
    await startPageServer({ folder: home, portFile: home + '/port' });`,
  'creds.json': `
    import { Connection } from '@velto/messaging-whatsapp-worker/connection';
    const ev = { on: (name, tell) => name === 'creds.update' && tell() };
    const library = {
      useMultiFileAuthState: async () => ({ state: { creds: { account: 'new' } } }),
      fetchLatestBaileysVersion: async () => ({}),
      makeWASocket: () => ({ ev, end() {} }),
      BufferJSON: {},
    };
    const connection = new Connection(library, { authStateDir: home }, ({ message }) => console.error(message));
    await connection.open();
    await connection.close();`,
  'project.json': `
    import { makeSessionsFolder } from '@velto/shared/workspaces/git-ignore';
    makeSessionsFolder(home);`,
  'used.lock': `
    import { withProcessLockSync } from '@velto/shared/utils/disk/process-lock';
    withProcessLockSync(home + '/new.lock', { abandonedAfterMs: 1e6, patienceMs: 0 }, () => {});`,
};

test.skipIf(process.platform === 'win32').each(Object.entries(WRITERS))(
  'a drive that is full when %s is written leaves the old one whole, and no part of a new one',
  (name, code) => {
    const home = makeTestHome();
    const file = join(home.path, name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '"whole"');
    // Taken with the old file in place, so that a temporary file left next to it shows up as a
    // difference.
    const before = readdirSync(home.path, { recursive: true });
    const script = `const home = ${JSON.stringify(home.path)};${code}`;
    // After its script, sh takes the next words as $0 and $1: here node and the code to run. The
    // trap ignores the signal that would otherwise kill node at the limit, so the write fails with
    // EFBIG instead.
    const { stderr } = spawnSync('sh', ['-c', WITHOUT_ROOM, process.execPath, script], {
      cwd: import.meta.dirname,
      env: home.env,
      encoding: 'utf8',
    });
    // A writer may swallow the failure or end with it. Any other output, such as that of an import
    // that fails, would mean that nothing had been tested.
    expect(stderr).toMatch(/^$|EFBIG/);
    expect(readFileSync(file, 'utf8')).toBe('"whole"');
    expect(readdirSync(home.path, { recursive: true })).toEqual(before);
    home.dispose();
  },
);

test.skipIf(process.platform === 'win32')(
  'a request that waits for its receiver is sent only once there is room to note that it was',
  async () => {
    const home = makeTestHome();
    let count = 0;
    const server = createServer((_request, response) => void response.end(String(++count))).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const action = { type: 'webhook', url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
    // Due since the epoch, so the first tick already finds it ready to send.
    const entry = { id: 'e', matcherId: 'm', action, deferredAttempt: 0, nextRetryAt: 0 };
    writeFileSync(join(home.path, 'automations-retry-queue.jsonl'), `${JSON.stringify(entry)}\n`);
    const script = `
      import { RetryScheduler } from '@velto/shared/automations/webhooks/retry-scheduler';
      const queue = new RetryScheduler(${JSON.stringify(home.path)});
      for (let minute = 0; minute < 3; minute++) await queue.tick().catch(() => {});
      process.exit();`;
    // Not the synchronous call of the other tests: the server lives in this process and could not
    // answer while it is blocked.
    const run = (shell: string) =>
      promisify(execFile)('sh', ['-c', shell, process.execPath, script], { cwd: import.meta.dirname, env: home.env });
    // Three ticks find the entry due, but none can write its note, so no request may go out.
    await run(WITHOUT_ROOM);
    expect(count).toBe(0);
    // The same script without the limit. The entry has outlasted the first run, and three ticks
    // send it once, not three times.
    await run(WITHOUT_ROOM.replace('ulimit -f 0; ', ''));
    expect(count).toBe(1);
    server.close();
    home.dispose();
  },
);

test.skipIf(process.platform === 'win32')('a drive with room for some of the runs that wait shows none twice', () => {
  const home = makeTestHome();
  // The folder is missing while runs 1 to 3 are recorded, so they have to wait in the process. The
  // fourth comes once the folder is there.
  const script = `
    import { mkdirSync } from 'node:fs';
    import { readAutomationHistory, recordHistory } from '@velto/shared/automations/history/store';
    const root = ${JSON.stringify(join(home.path, 'away'))};
    const record = (ts) => recordHistory(root, { id: 'a', ts, ok: true, error: 'e'.repeat(400) });
    for (const ts of [1, 2, 3]) await record(ts);
    mkdirSync(root);
    await record(4);
    console.log(...readAutomationHistory(root).map(({ ts }) => ts));`;
  // One block is 512 bytes as POSIX counts them. A record holds over 400, so two of them do not
  // fit.
  const words = ['-c', WITHOUT_ROOM.replace('-f 0', '-f 1'), process.execPath, script];
  const { stdout } = spawnSync('sh', words, { cwd: import.meta.dirname, env: home.env, encoding: 'utf8' });
  // Here a run that had reached the file but still waited in the process as well would be listed
  // twice.
  expect(stdout).toBe('1 2 3 4\n');
  home.dispose();
});

test.skipIf(process.platform === 'win32')('a drive with room for some events takes none, to get each only once', () => {
  const home = makeTestHome();
  const script = `
    import { AutomationEventLogger } from '@velto/shared/automations/history/event-logger';
    const logger = new AutomationEventLogger(${JSON.stringify(home.path)});
    for (const type of ['a', 'b', 'c']) logger.log({ type, data: 'e'.repeat(300) });
    logger.flush();
    process.exit();`;
  // Each event holds over 300 bytes. With a block of 512, the first would fit whole and the second
  // only in part.
  const words = ['-c', WITHOUT_ROOM.replace('-f 0', '-f 1'), process.execPath, script];
  spawnSync('sh', words, { cwd: import.meta.dirname, env: home.env });
  // The file exists and is empty. Had the first event stayed, writing the three again later would
  // store it a second time.
  expect(readFileSync(join(home.path, OWN_FOLDER, 'events.jsonl'), 'utf8')).toBe('');
  home.dispose();
});

/**
 * Shows the whole file system at its usual place, but read-only, with a /dev of its own.
 */
const ON_READ_ONLY_DRIVE = ['--ro-bind', '/', '/', '--dev', '/dev'];

// Tried out while the tests are collected: bwrap may be missing, or may not be allowed to set up
// its sandbox here.
test.skipIf(spawnSync('bwrap', [...ON_READ_ONLY_DRIVE, 'true']).status !== 0)(
  'a drive that can only be read is called so, instead of missing the folder that was to be made',
  () => {
    const home = makeTestHome();
    const script = `
      import { makeFolder } from '@velto/shared/utils/disk/make-folder';
      makeFolder(${JSON.stringify(join(home.path, 'chats/new'))});`;
    const words = [...ON_READ_ONLY_DRIVE, process.execPath, '--input-type=module', '-e', script];
    const { stderr } = spawnSync('bwrap', words, { cwd: import.meta.dirname, env: home.env, encoding: 'utf8' });
    // The message names the nearest folder that exists. `chats` does not, and an error about it
    // would hide the real reason.
    expect(stderr).toContain(`EROFS: read-only file system, access '${home.path}'`);
    home.dispose();
  },
);
