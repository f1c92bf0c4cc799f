/*
 * Runs the script tools for real, each call in a Node process of its own under an ordinary user,
 * and checks both the text they return and what they leave on disk. `call` starts that process
 * with a driver program; `sandbox` and `transform` are its short forms for the two tools. Each
 * test gets a fresh home with a session folder, below one root that the whole run shares. The
 * first group needs bubblewrap and is skipped without it; the rest covers hosts without isolation
 * and failures of a transform.
 */
import { execFile, spawnSync } from 'node:child_process';
import * as fs from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';

// Root could isolate in ways that no user can, so the tools run in a process that gives those rights up.
const NOBODY = 65534;
/**
 * Stays empty for anyone but root, and spawned commands then keep the current user. Windows has no
 * getuid, hence the optional call.
 */
const asUser = process.getuid?.() === 0 ? { uid: NOBODY, gid: NOBODY } : {};
/**
 * The tools are imported and the compile cache is written while the process still has its rights.
 * Then the groups go first, the gid next and the uid last, because after setuid the process could
 * no longer change the others. getSessionInfo is built here since JSON can't carry a function.
 */
const DRIVER = `
  const { tool, context, mode, args, compiled } = JSON.parse(process.argv[1]);
  const { enableCompileCache, flushCompileCache } = await import('node:module');
  enableCompileCache(compiled);
  const { SESSION_TOOL_REGISTRY } = await import(${JSON.stringify(new URL('../tool-defs.ts', import.meta.url))});
  flushCompileCache();
  if (process.getuid() === 0) { process.setgroups([]); process.setgid(${NOBODY}); process.setuid(${NOBODY}); }
  const getSessionInfo = () => ({ permissionMode: mode });
  const { content } = await SESSION_TOOL_REGISTRY.get(tool).handler({ ...context, getSessionInfo }, args);
  process.stdout.write(content[0].text);`;

/**
 * Gives undefined when bubblewrap works, else the reason for skipping. It really starts `true` in
 * new namespaces, because an installed bwrap does not mean that this user may create them.
 */
function whyNoSandbox(): string | undefined {
  const words = '--unshare-net --unshare-pid --unshare-ipc --ro-bind / / --proc /proc --dev /dev true'.split(' ');
  const { status, stderr, error } = spawnSync('bwrap', words, { ...asUser, cwd: '/', encoding: 'utf8' });
  return status === 0 ? undefined : `An ordinary user can't run bubblewrap here: ${error?.message ?? stderr.trim()}`;
}

let root: string;
let home: string;
const inSession = (...names: string[]) => join(home, 'session', ...names);

beforeAll(() => {
  // Neither the run's own temporary folder nor the project's Node need be open to that user.
  root = fs.realpathSync(fs.mkdtempSync('/tmp/velto-scripts-'));
  // mkdtemp creates folders with mode 0700, which the other user could not enter.
  fs.chmodSync(root, 0o755);
  // This flag shares the file's blocks where the filesystem can do so, and makes a plain copy
  // elsewhere.
  fs.copyFileSync(process.execPath, join(root, 'node'), fs.constants.COPYFILE_FICLONE);
  fs.chmodSync(join(root, 'node'), 0o755);
});
afterAll(() => fs.rmSync(root, { recursive: true, force: true }));

beforeEach(() => {
  home = fs.mkdtempSync(join(root, 'home-'));
  fs.mkdirSync(inSession('attachments'), { recursive: true });
  fs.writeFileSync(inSession('session.jsonl'), 'transcript');
  fs.writeFileSync(inSession('attachments', 'in.txt'), 'rows');
  // Root has just created these files, so they are handed to the user that the tools will run as.
  if (asUser.uid) spawnSync('chown', ['-R', `${NOBODY}:${NOBODY}`, home]);
});

/**
 * The environment is given whole and not merged with that of the test run, so the developer's own
 * variables don't reach the tools. `env` comes last and can replace even PATH. A driver that exits
 * with an error rejects the promise and fails the test.
 */
async function call(tool: string, args: object, { mode = 'safe', env = {} } = {}): Promise<string> {
  const context = { sessionId: 's1', sessionPath: inSession(), dataPath: inSession('data') };
  const compiled = join(root, 'compiled');
  const request = JSON.stringify({ tool, context, mode, args: { language: 'node', ...args }, compiled });
  const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '-e', DRIVER, request], {
    cwd: home,
    env: { PATH: '/usr/local/bin:/usr/bin:/bin', HOME: home, TMPDIR: home, VELTO_NODE: join(root, 'node'), ...env },
  });
  return stdout;
}

/**
 * Asks for the longest time that the tool grants, which leaves slow machines some room; `args` can
 * lower it.
 */
const sandbox = (script: string, args = {}, env = {}) =>
  call('script_sandbox', { script, timeoutMs: 15_000, ...args }, { env });
const transform = (script: string, options = {}, args = {}) =>
  call('transform_data', { script, inputFiles: [], outputFile: 'out.txt', ...args }, options);

/**
 * A function and not a constant, because `home` changes before each test.
 */
const writeOutside = () => `require('fs').writeFileSync(${JSON.stringify(join(home, 'outside'))}, 'x');`;
/**
 * Relies on a transform getting the output path as its last argument.
 */
const WRITE_OUTPUT = `require('fs').writeFileSync(process.argv.at(-1), 'done');`;

/**
 * Opens a real server and returns script text that connects to it, so a refusal can't come from
 * nobody listening. With port 0 the system picks the number, which is therefore read back after
 * listening. writableAll opens a socket file to other users, so file permissions are not what
 * refuses.
 */
async function listen(address: { path: string } | { host: string; port: 0 }) {
  const server = createServer((socket) => socket.destroy());
  onTestFinished(() => void server.close());
  await new Promise<void>((resolve) => server.listen({ ...address, writableAll: true }, resolve));
  const target = 'path' in address ? address : { ...address, port: (server.address() as AddressInfo).port };
  return `require('net').connect(${JSON.stringify(target)}, () => console.log('connected'))
    .on('error', (error) => console.log('refused:', error.code));`;
}

describe('with isolation', () => {
  const reason = whyNoSandbox();
  beforeEach(({ skip }) => skip(reason !== undefined, reason));

  it('runs a script with its input and without the secrets of the host, and leaves no script behind', async () => {
    const script = `const fs = require('fs');
      fs.writeFileSync('kept.txt', 'x');
      const { GH_TOKEN, DATABASE, DATA_HOME } = process.env;
      console.log(fs.readFileSync(0, 'utf8'), fs.readFileSync(process.argv[2], 'utf8'), GH_TOKEN, DATABASE, DATA_HOME);`;
    // DATABASE has a harmless name, but its value holds a password and must be dropped as well.
    // DATA_HOME shows that ordinary variables pass.
    const env = { GH_TOKEN: 'secret', DATABASE: 'user:secret@host', DATA_HOME: 'plain' };
    const report = await sandbox(script, { stdin: 'typed', inputFiles: ['attachments/in.txt'] }, env);
    expect(report).toMatch(/^exitCode: 0\n[^]*networkBackend: bwrap\n.*enforced\nfilesystemBackend: bwrap\n/);
    expect(report).toMatch(/\n\nstdout:\ntyped rows undefined undefined plain\n$/);
    // The script used a relative path, so this also shows that it started in the data folder.
    expect(fs.existsSync(inSession('data', 'kept.txt'))).toBe(true);
    expect(fs.readdirSync(inSession('data', '.sandbox-scripts'))).toEqual([]);
  });

  it('refuses writes outside the session folder, to the transcript, and a folder of its own beside it', async () => {
    // An empty run creates the data folder, in which the link is then placed.
    await sandbox('');
    fs.symlinkSync(home, inSession('data', 'link'));
    const attempts = [
      writeOutside(),
      `fs.writeFileSync('link/outside', 'x');`,
      `fs.writeFileSync('../session.jsonl', 'x');`,
      `fs.mkdirSync('../plans');`,
    ].map((attempt) => `try { ${attempt} console.log('written'); } catch (error) { console.log(error.code); }`);
    // One EROFS for each of the four attempts. The link leads to the home folder, so writing
    // through it would end outside as well.
    expect(await sandbox(`const fs = require('fs'); ${attempts.join('\n')}`)).toContain(`:\n${'EROFS\n'.repeat(4)}`);
    expect(fs.existsSync(join(home, 'outside'))).toBe(false);
  });

  it.each(['meta', 'pi', 'downloads'])("writes nothing in %s, which is the host's", async (name) => {
    fs.mkdirSync(inSession(name));
    // Open to everyone, so that ordinary permissions can't be what stops the write.
    fs.chmodSync(inSession(name), 0o777);
    expect(await sandbox(`require('fs').writeFileSync('../${name}/planted', '')`)).toContain('EROFS');
  });

  it('makes no link, through which a command that was let pass before would write', async () => {
    const plant = `require('fs').symlinkSync(${JSON.stringify(join(home, 'outside'))}, 'report.txt');`;
    const reports = [await sandbox(plant), await transform(plant)];
    // A plain command outside the sandbox now writes to the same name. Had either script left its
    // link there, this would create `outside`.
    spawnSync('sh', ['-c', 'echo x > report.txt'], { cwd: inSession('data'), ...asUser });
    expect(fs.existsSync(join(home, 'outside'))).toBe(false);
    expect(reports).toEqual([expect.stringContaining('EPERM'), expect.stringContaining('EPERM')]);
  });

  it('changes no work tree and moves no link, nor the folders around them', async () => {
    await sandbox('');
    const prepare = 'mkdir -p clones/one/.git venv/bin && ln -s /usr/bin/env venv/bin/python';
    // A plain shell sets up the repository and the virtual environment, as the sandbox itself
    // could not make the link.
    spawnSync('sh', ['-c', prepare], { cwd: inSession('data'), ...asUser });
    const attempts = [
      `writeFileSync('clones/one/watch', '')`,
      `renameSync('clones', 'moved')`,
      `renameSync('venv/bin/python', 'venv/bin/moved')`,
      `renameSync('venv', 'moved')`,
      `writeFileSync('report.txt', '')`,
    ].map((call) => `try { require('fs').${call}; console.log('done'); } catch (error) { console.error(error.code); }`);
    const report = await sandbox(attempts.join('\n'));
    // Only the write to report.txt succeeds. The error codes follow the order of the attempts: the
    // work tree, the folder above it, the link, and the folder above that.
    expect(report).toMatch(/stdout:\ndone\n\n\nstderr:\n.*holds a repository.*\nEROFS\nEBUSY\nEROFS\nEBUSY/);
  });

  it("reads neither the user's keys, not even when they are written anew, nor sign-ins", async () => {
    const whatsApp = 'workspaces/w/messaging/whatsapp-auth';
    const files = ['credentials.enc', 'credentials.enc.unreadable-1', 'browser/cookies', `${whatsApp}/a`, 'notes.md'];
    for (const folder of ['browser', whatsApp]) fs.mkdirSync(join(home, '.velto', folder), { recursive: true });
    for (const name of files) fs.writeFileSync(join(home, '.velto', name), name);
    // The script reports with `started` and then spins until `go-on` appears, so the keys are
    // replaced while it is running.
    const script = `const fs = require('fs');
      fs.writeFileSync('started', '');
      while (!fs.existsSync('go-on'));
      for (const name of ${JSON.stringify(files)})
        try { console.log(fs.readFileSync('${home}/.velto/' + name, 'utf8')); } catch {}`;
    const report = sandbox(script);
    await vi.waitUntil(() => fs.existsSync(inSession('data', 'started')));
    fs.writeFileSync(join(home, 'new'), 'new keys');
    // A rename puts a different file under the old name, so a block tied to the earlier file would
    // miss it.
    fs.renameSync(join(home, 'new'), join(home, '.velto/credentials.enc'));
    fs.writeFileSync(inSession('data', 'go-on'), '');
    // A blocked file may throw or read as empty, so blank lines are accepted, but no other name
    // than notes.md.
    expect(await report).toMatch(/stdout:\n\n*notes.md\n$/);
  });

  it("keeps the user's keys from a script that may do anything else", async () => {
    fs.mkdirSync(join(home, '.velto/docs'), { recursive: true });
    for (const name of ['credentials.enc', 'docs/notes.md']) fs.writeFileSync(join(home, '.velto', name), name);
    const read = `for (const name of ['credentials.enc', 'docs/notes.md'])
      try { console.log(require('fs').readFileSync('${home}/.velto/' + name, 'utf8')); } catch {}`;
    const report = await transform(`${read} ${WRITE_OUTPUT}`, { mode: 'allow-all' });
    // The readable neighbour proves that the script ran and could reach the folder, so the missing
    // key file was really withheld.
    expect(report).toMatch(/Stdout:\ndocs\/notes.md\n$/);
  });

  it('opens no socket, not even one that is a file', async () => {
    const script = (await listen({ host: '127.0.0.1', port: 0 })) + (await listen({ path: join(home, 'bus') }));
    expect(await sandbox(script)).toMatch(/stdout:\n(refused: \w+\n){2}$/);
  });

  it('makes no pair of sockets from which a message could go to a service of the desktop', async () => {
    const makes = (kind: string) => `socketpair(A, B, AF_UNIX, ${kind}, 0) ? "made" : "refused"`;
    const perl = `print join " ", ${['SOCK_STREAM', 'SOCK_DGRAM', 'SOCK_RAW'].map(makes).join(', ')}`;
    const script = `console.log(require('child_process').spawnSync('perl', ['-MSocket', '-e', ${JSON.stringify(perl)}]).stdout + '')`;
    // A stream pair is tied to its two ends, while a datagram socket can still send to another
    // address. Linux treats SOCK_RAW of this family as a datagram socket, so refusing SOCK_DGRAM
    // alone would not be enough.
    expect(await sandbox(script)).toMatch(/stdout:\nmade refused refused\n$/);
  });

  it('ends a script at its time limit, also when it reads none of its input', async () => {
    // So much input exceeds the usual pipe buffer of 64 KiB, so writing it can't finish while the
    // script reads nothing.
    const report = await sandbox('setInterval(() => {}, 1000)', { timeoutMs: 300, stdin: 'x'.repeat(100_000) });
    expect(report).toMatch(/^\[ERROR\] exitCode: null\n.*\ntimedOut: true/);
  });

  it('cuts long output and reports a failure', async () => {
    // One stream is exactly at the limit and the other one character above it, so only stderr may
    // get the note.
    const report = await sandbox(`const { writeSync } = require('fs');
      writeSync(1, 'o'.repeat(20000)); writeSync(2, 'e'.repeat(20001)); process.exitCode = 3;`);
    expect(report).toMatch(/^\[ERROR\] exitCode: 3\n/);
    expect(report).toMatch(/stdout:\no{20000}\n\nstderr:\ne{20000}\n\n\[stderr truncated to 20000 characters\]$/);
  });

  it('says so when uv finds no Python', async () => {
    const uv = join(home, 'uv');
    // This small program plays uv and fails with its message; the tool's answer must then name the
    // command that installs Python.
    fs.writeFileSync(uv, '#!/bin/sh\necho "error: No interpreter found for Python $3" >&2; exit 2', { mode: 0o755 });
    expect(await sandbox('print(1)', { language: 'python3' }, { VELTO_UV: uv })).toContain('uv python install 3.12');
  });

  it.each([
    ['safe', false],
    ['ask', false],
    ['allow-all', true],
  ])('lets a transform in mode %s write outside: %s', async (mode, isWritten) => {
    // The try keeps a refused write from ending the script. The output file therefore appears in
    // every mode, and only the file outside tells them apart.
    const report = await transform(`try { ${writeOutside()} } catch {} ${WRITE_OUTPUT}`, { mode });
    expect(report).toContain(`Output written to: ${inSession('data', 'out.txt')}`);
    expect(fs.existsSync(join(home, 'outside'))).toBe(isWritten);
  });

  it.each([
    ['safe', 'no virtual environment'],
    ['ask', 'Output written to'],
  ])('answers Python that declares packages in mode %s with "%s"', async (mode, answer) => {
    const uv = join(home, 'uv');
    // This uv first makes a link and touches the output file, its fifth argument, only if that
    // worked. Safe mode refuses links, so there it exits with 2 and the tool has to explain why.
    fs.writeFileSync(
      uv,
      '#!/bin/sh\nlink=$(ln -s /bin/sh python 2>&1) && touch "$5" || { echo "symlink: $link" >&2; exit 2; }',
      { mode: 0o755 },
    );
    const script = '# /// script\n# dependencies = ["pandas"]\n# ///';
    expect(await transform(script, { mode, env: { VELTO_UV: uv } }, { language: 'python3' })).toContain(answer);
  });

  it("keeps an unconfined Python from the compiled code in the data folder's caches", async () => {
    const uv = join(home, 'uv');
    fs.writeFileSync(uv, '#!/bin/sh\ntouch "$5"; echo "caches: [$UV_CACHE_DIR$PYTHONPYCACHEPREFIX]"', { mode: 0o755 });
    const report = await transform('# /// script', { mode: 'ask', env: { VELTO_UV: uv } }, { language: 'python3' });
    // Empty brackets mean that neither cache variable held a path.
    expect(report).toContain('caches: []');
  });

  it('leaves a transform neither the network nor git settings, however hidden', async () => {
    // Mode 0o100 lets the folder be entered but not listed, so a search that only lists folders
    // would miss the settings in it.
    const plant = `const fs = require('fs'); fs.mkdirSync('repo/.git', { recursive: true }); fs.chmodSync('repo', 0o100);`;
    const report = await transform(plant + WRITE_OUTPUT + (await listen({ host: '127.0.0.1', port: 0 })));
    expect(report).toMatch(/Stdout:\nrefused: \w+\n\nScripts may not create git settings/);
    expect(fs.existsSync(inSession('data', 'repo', '.git'))).toBe(false);
  });
});

it('runs nothing unasked where there is no isolation', async () => {
  // The home folder holds no programs, so no backend is found by name. Node itself still starts,
  // because its path is absolute.
  const env = { PATH: home };
  expect(await sandbox(writeOutside(), {}, env)).toContain('[ERROR] script_sandbox requires network isolation');
  expect(await transform(writeOutside(), { env })).toContain('[ERROR] transform_data requires filesystem isolation');
  expect(fs.existsSync(join(home, 'outside'))).toBe(false);
  // The same missing isolation that stops safe mode above does not stop a transform in ask mode.
  expect(await transform(WRITE_OUTPUT, { env, mode: 'ask' })).toMatch(/^Output written to/);
});

it.each([
  [{ outputFile: '../out.txt' }, 'outputFile must be within the session data directory. Got: ../out.txt'],
  [{ inputFiles: ['link'] }, 'inputFile must be within the session or skills directory. Got: link'],
  [{ inputFiles: ['gone.txt'] }, 'input file not found: gone.txt'],
  [{ script: 'console.log("hi")' }, 'Script completed but output file was not created: out.txt\n\nStdout: hi\n'],
  [{ script: 'process.exit(2)' }, 'Script failed (exit code 2):\nScript exited with non-zero code'],
  [{ language: 'bun' }, 'Error running script: spawn /no/bun ENOENT'],
])('fails a transform with %j', async (args, message) => {
  // The link lies in the session folder but leads to the root above it, so the input has to be
  // judged by its target.
  fs.symlinkSync(root, inSession('link'));
  // Mode allow-all keeps these failures independent of isolation. A row's own script replaces the
  // empty one, and the Bun path matters only to the last row.
  expect(await transform('', { mode: 'allow-all', env: { VELTO_BUN: '/no/bun' } }, args)).toBe(`[ERROR] ${message}`);
});
