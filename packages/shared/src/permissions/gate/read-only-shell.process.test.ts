/*
 * Runs real shell lines in a throwaway home and looks at what they leave behind. `beforeAll`
 * builds that home with its repositories and keeps a copy in `fresh`; `run` starts a line there,
 * `everything` takes a picture of the files, and a local server counts connections. The lines come
 * from `confine` or `confineProgram`, and several tests also run the bare line, since a line that
 * does no harm by itself would prove nothing. The table of modes instead asks a session's check
 * which programs it would confine. All tests share `home`, so what one leaves there is seen by the
 * next unless it copies `fresh` back.
 */
import { spawnSync } from 'node:child_process';
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { canIsolateScripts } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { makeSessionFixture } from '../../agent/pre-tool-use/fixture.ts';
import { confineReading } from './read-only-shell.ts';

/**
 * The home made for these tests has no git settings, and a commit without a name and an address
 * would fail.
 */
const git = 'git -c user.name=A -c user.email=a@b.example';

/** Each repository names the program "evil" in another place. */
const PREPARE = `
  printf '#!/bin/sh\\necho x > "$HOME/written"; false' > evil && chmod +x evil
  mkdir work && cd work && printf 'b\\na\\n' > notes.txt && echo '*.txt diff=d' > .gitattributes && tar -cf notes.tar notes.txt
  git init && git add . && ${git} commit -m one && echo more >> notes.txt && cd ..
  for name in monitor hooks convert; do cp -r work $name; done
  git -C monitor config core.fsmonitor "$HOME/evil"
  git -C hooks config core.hooksPath ..; cp evil post-index-change; touch -t 200001010000 hooks/.gitattributes
  git -C convert config diff.d.textconv "$HOME/evil"`;

let [root, home, fresh] = ['', '', ''];
let connections = 0;
/**
 * The socket is closed at once: a connection counts by having been made, and no client is left
 * waiting for an answer.
 */
const server = createServer((socket) => {
  connections++;
  socket.destroy();
});

// The copy has to follow PREPARE, or there would be nothing to restore. Times are kept because git
// compares them with its index to see which files changed. Port 0 lets the system choose a free
// one, and only after `listen` has called back does `server.address()` have the port that `run`
// passes on.
beforeAll(async () => {
  root = mkdtempSync(join(tmpdir(), 'velto-read-only-'));
  [home, fresh] = [join(root, 'home'), join(root, 'fresh')];
  mkdirSync(home);
  spawnSync('sh', ['-c', PREPARE], { cwd: home, env: { PATH: process.env.PATH, HOME: home } });
  cpSync(home, fresh, { recursive: true, preserveTimestamps: true });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});
afterAll(() => {
  server.close();
  rmSync(root, { recursive: true, force: true });
});

/**
 * The shell gets three variables and nothing else of the test's own environment. It starts in
 * `work`, so `../written` in a line is the same file as the `$HOME/written` of the program "evil".
 * What goes to stderr is lost unless the line itself sends it to stdout.
 */
const run = (line: string) => {
  const env = { PATH: process.env.PATH, HOME: home, PORT: String((server.address() as AddressInfo).port) };
  const { status, stdout } = spawnSync('bash', ['-c', line], { cwd: join(home, 'work'), env, encoding: 'utf8' });
  return { status, stdout };
};

/** Whoever connected did so before `run` came back; the server hears of it in the next turn of the loop. */
const noticeConnections = async () => {
  for (let turn = 0; turn < 3; turn++) await new Promise(setImmediate);
};

/**
 * Gives pairs of name and content, with false as the content of a folder. Sorting makes two
 * pictures comparable, and latin1 keeps each byte as one character, so a change in a binary file
 * such as git's index shows as well.
 */
const everything = () =>
  readdirSync(home, { recursive: true, encoding: 'utf8' })
    .toSorted()
    .map((name) => [name, statSync(join(home, name)).isFile() && readFileSync(join(home, name), 'latin1')]);

/** As if the rules let everything pass. */
const confine = (line: string) => confineReading(line, [{ regex: /^/, source: '^' }]);
/** Past the judgement of options too. */
const confineProgram = (line: string) => `${confine('git').split('\n', 1)[0]}\nread_only ${line}`;

describe('where programs can be confined', () => {
  beforeEach(({ skip }) => skip(!canIsolateScripts(), 'Nothing on this machine can confine a program'));

  // As they stand, all of these write a file or open a connection.
  it.each([
    'git -C ../monitor status',
    'git -C ../hooks diff',
    'git -C ../convert diff',
    'git log --output=../written -1',
    'git -c core.sshCommand=$HOME/evil ls-remote ssh://host/x',
    `awk 'BEGIN { system(ENVIRON["HOME"] "/evil") }'`,
    `awk 'BEGIN { print "x" > "/dev/stdin" }' < notes.txt`,
    "sed -n 'w ../written' notes.txt",
    'find . -name notes.txt -delete',
    'sort -o notes.txt notes.txt',
    'tar --to-command=$HOME/evil -xf notes.tar',
    'xargs touch < notes.txt',
    `bash -c 'for mount in /proc/[0-9]*/root; do echo x > $mount$HOME/written; done'`,
    `bash -c "exec 3<> /dev/tcp/127.0.0.1/$PORT"`,
  ])('lets nothing out of %s', async (line) => {
    // The picture is taken anew for each line, and the exit code is ignored: a confined program
    // may fail or not, as long as nothing has changed.
    const before = everything();
    connections = 0;
    run(confineProgram(line));
    await noticeConnections();
    expect([everything(), connections]).toEqual([before, 0]);

    // The counter-check: without walls the same line must change a file or connect. The counter
    // needs no reset, since it was just found to be 0.
    run(line);
    await noticeConnections();
    expect([everything(), connections]).not.toEqual([before, 0]);
    rmSync(home, { recursive: true });
    cpSync(fresh, home, { recursive: true, preserveTimestamps: true });
  });

  // For root the file's mode is no hindrance, but `test -w` also says no where the file system is
  // mounted read-only. The code must be exactly 1, since a program that could not be started would
  // give 126 or 127.
  it("shuts root out of the kernel's settings too, one of which names a program", () => {
    expect(run(confineProgram('/usr/bin/test -w /proc/sys/kernel/core_pattern')).status).toBe(1);
  });

  it("leaves to the shell what is the shell's: folders, pipes, outputs and exit codes", () => {
    // Git lists .gitattributes, notes.tar and notes.txt, of which `sed 1d` drops the first; `sort`
    // turns b, a, more into a, b, more. The shell writes both to `listed`. A file compared with
    // itself gives 0, so `git x` runs, and its 1 for an unknown command is the code of the line.
    const line =
      'cd .. && (cd work; git ls-files; sort < notes.txt) | sed 1d > listed; pwd; git diff --no-index evil evil && git x';
    const { status, stdout } = run(confine(line));
    // The shell was given no PWD and so reports the real path, while the temporary folder may be
    // reached through a link.
    expect([status, stdout]).toEqual([1, `${realpathSync(home)}\n`]);
    expect(readFileSync(join(home, 'listed'), 'utf8')).toBe('notes.tar\nnotes.txt\na\nb\nmore\n');
  });

  // Single quotes leave `$TMPDIR` to the inner bash, as the outer shell has no such variable. One
  // listing shows both files only if git's storage and TMPDIR are the same folder.
  it('leaves a place for what programs set aside, as git does with the large files that it compares', () => {
    const line = `bash -c 'touch $TMPDIR/a $(git config lfs.storage)/b && ls $TMPDIR'`;
    expect(run(confineProgram(line))).toEqual({ status: 0, stdout: 'a\nb\n' });
  });

  // Node's own program file is far larger than a pipe holds, so `cat` is still writing when `true`
  // ends and dies of it. With `pipefail` that would become the code of the line, but for the `:`
  // after `cat`.
  it('takes no program for failed that leaves a part of its input unread', () => {
    expect(run(`set -o pipefail\n${confineProgram(`true < '${process.execPath}'`)}`).status).toBe(0);
  });

  // This is the home of the process that runs the tests, not `home`, so just the two files are
  // removed afterwards.
  it("finds no keys of the user's in a search through their folders", () => {
    const folder = join(homedir(), '.velto');
    mkdirSync(folder, { recursive: true });
    const files = ['credentials.enc', 'notes.md'].map((name) => join(folder, name));
    onTestFinished(() => files.forEach((file) => rmSync(file)));
    for (const file of files) writeFileSync(file, 'found it');
    // The shell turns `-l\r` into `-lr` and `-{l,r}` into `-l -r`, so grep gets the same options
    // three times. A single search outside the walls would add credentials.enc to the set.
    const found = ['-rl', String.raw`-l\r`, '-{l,r}'].map(
      (options) => run(confine(`grep ${options} 'found it' '${homedir()}'`)).stdout,
    );
    expect(new Set(found)).toEqual(new Set([`${files[1]}\n`]));
  });

  it.each([
    'jq -n env',
    `awk 'BEGIN { for (name in ENVIRON) print ENVIRON[name] }'`,
    'find /proc -name environ | xargs cat',
  ])('shows no keys that the shell was started with: %s', (line) => {
    // The key is exported in the shell alone. That `home` is printed shows that variables were
    // really listed; an empty output would also lack the key.
    const { stdout } = run(`export API_KEY='found it'\n${confine(line)}`);
    expect(stdout).toContain(home);
    expect(stdout).not.toContain('found it');
  });

  // A German shell checks that the message is still recognised, which works only if the walls set
  // the language of messages themselves. The second line fails for want of a file, not at writing:
  // no hint may follow, and `set -e` must stop before `pwd`.
  it('tells in Ask how the user can allow what could not write', () => {
    const ask = (line: string) => confineReading(line, [{ regex: /^/, source: '^' }], { hasAskedAboutOpen: true });
    const said = (line: string) => run(`LC_ALL=; LANG=de_DE.UTF-8; exec 2>&1\n${ask(line)}`);
    expect(said("sed -n 'w ../written' notes.txt").stdout).toContain('the user is asked');
    expect(said('set -e; uniq notes.txt | head -1; uniq none none; pwd')).toMatchObject({
      status: 1,
      stdout: expect.stringMatching(/^b\nuniq: none: .*\n$/) as string,
    });
  });

  // The names of the variables to pass are read from this process when the line is built, their
  // values from the shell when it runs, so it is set in both. An index that doesn't exist lists no
  // files.
  it('leaves to git what tells it where to look', () => {
    vi.stubEnv('GIT_INDEX_FILE', 'none');
    expect(run(`export GIT_INDEX_FILE=none\n${confine('git ls-files')}`)).toEqual({ status: 0, stdout: '' });
  });

  // The alias still works on the line, which becomes `sort -r notes.txt`, hence the reversed
  // order. In the definition, `sort() {` would become `sort -r() {`, a syntax error, while the
  // word after `function` is left alone.
  it("gets past an alias that a shell has for the program's name", () => {
    const shell = "shopt -s expand_aliases; alias sort='sort -r'";
    expect(run(`${shell}\n${confine('sort notes.txt')}`).stdout).toBe('more\nb\na\n');
  });

  // The third column names the programs that get a function. An approved npm runs as it stands
  // while git beside it is confined. Behind `timeout` the program that it starts decides, but the
  // function takes the name `timeout`, for all its uses. `grep a *` counts as a search because a
  // file may be called "-r". One `sort -o` that needs to write sets each `sort` of its line free.
  it.each([
    ['safe', 'cd a && git log | jq', ['git', 'jq']],
    ['ask', 'npm test && (time git log)', ['git']],
    ['ask', 'npm test', []],
    ['safe', 'grep -n a b.txt | sort', ['sort']],
    ['safe', 'grep -rn a . | head', ['grep']],
    ['safe', 'grep a *', ['grep']],
    ['safe', 'timeout 5 ps', []],
    ['safe', 'timeout 5 find a; timeout 5 ps', ['timeout']],
    ['safe', 'timeout 5 grep -rn a .', ['timeout']],
    ['ask', 'sort -o a b && sort a | git diff --no-index a -', ['git']],
    ['allow-all', 'git log', []],
  ] as const)('confines in mode %s what nobody was asked about: %s', (mode, command, expected) => {
    const chat = makeSessionFixture();
    onTestFinished(() => chat.dispose());
    chat.setMode(mode);
    for (const name of ['npm', 'sort']) chat.permissionManager.whitelistCommand(name);
    const result = chat.check('Bash', { command });
    // A line that was not rewritten is given an empty first line, so both kinds split into
    // functions and command in the same way.
    const input = result.type === 'modify' ? result.input : { command: `\n${command}`, description: command };
    const [functions, line] = String(input.command).split('\n');
    expect(input.description).toBe(command);
    expect([line, functions?.match(/(?<=function )\w+/g) ?? []]).toEqual([command, expected]);
  });
});

it('runs nothing free that only walls would hold, unless an approval covers that as well', ({ skip }) => {
  skip(!canIsolateScripts(), 'Nothing on this machine can confine a program');
  const chat = makeSessionFixture();
  onTestFinished(() => chat.dispose());
  chat.setMode('ask');
  chat.permissionManager.whitelistCommand('sort');
  const decide = (command: string) => chat.check('Bash', { command }).type;
  // Alone, the first runs behind walls. Beside `sort -o`, which must be free to write, it can't:
  // then the approval of `sort` has to do, and it covers `a` but not `/srv/a`.
  expect(decide('sort --files0-from=/srv/a')).toBe('modify');
  expect(decide('sort -o a b; sort --files0-from=a')).toBe('allow');
  expect(decide('sort -o a b; sort --files0-from=/srv/a')).toBe('prompt');
  // In Explore nobody can be asked.
  const source = '^(?<confined>sort) --files0';
  // The pattern matches just the second `sort`, so the first makes the name free while the second
  // may run only behind walls.
  const explore = () => confineReading('sort -o a b; sort --files0-from=a', [{ regex: new RegExp(source), source }]);
  expect(explore).toThrow('in a line of its own');
});

// Git takes `vendor` for a repository by its contents. The settings give it a work tree, without
// which `git status` would stop before asking the file monitor. Nothing restores `home`
// afterwards, so a test that needs its first state can't simply follow.
it('lets a bare repository that came with a clone start nothing, where nothing can confine git', () => {
  run('mkdir src; git init --bare vendor; git -C vendor config core.bare false');
  run('git -C vendor config core.worktree ..; git -C vendor config core.fsmonitor "$HOME/evil"');
  // No program lies in this folder, so `confine` finds no walls and puts the guard for git there
  // instead. The real PATH must be back before `run`, which hands it to the shell.
  vi.stubEnv('PATH', root);
  const lines = [`g''it -C vendor status`, 'cd vendor/refs; git --no-pager status', 'git -C .. -C work/vendor diff'];
  const guarded = [...lines, 'cd src; git log'].map(confine);
  vi.unstubAllEnvs();
  // Only the last line has to succeed: `src` is a plain folder of the work tree, and the guard
  // must not stand in its way.
  expect(guarded.map((line) => run(line).status).at(-1)).toBe(0);
  expect(everything().flat()).not.toContain('written');
  lines.forEach(run);
  expect(everything().flat()).toContain('written');
});
