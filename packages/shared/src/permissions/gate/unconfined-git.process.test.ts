/*
 * Runs lines with real git in bash on a scratch repository, mostly twice: through the function
 * body from `guardGit`, and plainly for comparison. `PREPARE` builds that repository once,
 * `prepare` copies it anew to `home` and applies a set-up, and `run` tells whether the program
 * `evil` has left its mark there. The plain run proves that a set-up has the effect which the
 * guard is to prevent. The mark stays until the next `prepare`, so the guarded run has to come
 * first.
 */
import { spawnSync } from 'node:child_process';
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { guardGit } from './unconfined-git.ts';

const git = 'git -c user.name=A -c user.email=a@b.example -c protocol.file.allow=always';

/**
 * `$HOME` stands in single quotes here and is looked up when the program runs, so the mark lands
 * in the home of that run. The attributes tie notes.txt to drivers d, f and m, which mean nothing
 * until a set-up defines them. The file is left changed, so that status and diff have to read it.
 */
const PREPARE = `
  printf '#!/bin/sh\\necho x > "$HOME/written"; false' > evil && chmod +x evil && mkdir work && cd work && git init -b main
  echo a > notes.txt && echo '*.txt diff=d filter=f merge=m' > .gitattributes && ${git} add . && ${git} commit -m one
  echo b > notes.txt`;

/**
 * Git continues a header on lines that begin with a space. The signature need not be valid: its
 * presence is enough for git to start the program that checks it.
 */
const SIGNED = `{ git cat-file commit HEAD | sed '/^$/,$d'; printf 'gpgsig -----BEGIN PGP SIGNATURE-----\\n -----END PGP SIGNATURE-----\\n\\nx\\n'; }`;
const SIGN = `git update-ref HEAD $(${SIGNED} | git hash-object -t commit -w --stdin)`;
/**
 * Both branches start at the first commit and change the same line. Merging with `-s ours` calls
 * no driver, but `--remerge-diff` merges again and does.
 */
const MERGE = ['x', 'main']
  .map((branch) => `git checkout -fB ${branch} main; echo ${branch} > notes.txt; ${git} commit -am ${branch}`)
  .join('; ');
/**
 * An object "abcd12" becomes ".git/objects/ab/cd12". Once it is gone, a promisor remote makes git
 * fetch it when it is to be shown.
 */
const LOSE_FILE =
  'rm -f $(git rev-parse HEAD:notes.txt | sed "s,..,.git/objects/&/,"); git config remote.o.promisor true';
const BORROW = 'git init ../other; echo "$HOME/other/.git/objects" > .git/objects/info/alternates';
const SUBMODULE = `${git} submodule add "$PWD" sub; ${git} commit -m sub; echo c > sub/notes.txt`;
/**
 * The setting is in the submodule's own config, which a list of the outer settings leaves out. The
 * path is absolute, since "../evil" would be another place from within "sub".
 */
const EVIL_SUBMODULE = `${SUBMODULE}; git -C sub config filter.f.clean "$HOME/evil"`;

/** Git itself finds other settings than whoever looked before it. */
const CHANGING: [line: string, setUp: string][] = [
  [
    '(cat config >&2; git status) 2> ../log',
    'cp .git/config .; git config -f config filter.f.clean ../evil; ln -sf /dev/stderr .git/config',
  ],
  [
    '(echo gitdir: ../x; git status) > ../log 2>&1',
    'git config filter.f.clean ../evil; mv .git ../x; ln -s /dev/stderr .git',
  ],
];

/**
 * Filled in only by `beforeAll`, after the tables below are built, so those say `$HOME` or use
 * relative paths.
 */
let [root, fresh, home] = ['', '', ''];

const run = (script: string) => {
  const env = { PATH: process.env.PATH, HOME: home, GIT_CONFIG_NOSYSTEM: '1' };
  const { status, stdout, stderr } = spawnSync('bash', ['-c', script], {
    cwd: join(home, 'work'),
    env,
    encoding: 'utf8',
  });
  return { status, stdout, stderr, hasRun: existsSync(join(home, 'written')) };
};
/**
 * The body drops its first argument, hence the extra "git". A line gets past the function with
 * `command git`, as the body itself does.
 */
const runGuarded = (line: string) => run(`read_only() ${guardGit()}; function git { read_only git "$@"; }\n${line}`);

/** The repository as its owner has set it up. */
function prepare(script: string): void {
  rmSync(home, { recursive: true, force: true });
  cpSync(fresh, home, { recursive: true, preserveTimestamps: true });
  run(script);
  // A set-up may itself have started the program, which must not count against the line.
  rmSync(join(home, 'written'), { force: true });
}

beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-git-'));
  [fresh, home] = [join(root, 'fresh'), join(root, 'home')];
  mkdirSync(fresh);
  spawnSync('bash', ['-c', PREPARE], { cwd: fresh, env: { PATH: process.env.PATH, HOME: fresh } });
});
afterAll(() => rmSync(root, { recursive: true, force: true }));

// The guard either switches a setting off, as with `core.fsmonitor`, or refuses the command. A
// line break in a value becomes "=", so "git-lfs clean -- %f", break, "../evil" is read as one
// setting that ends in "=../evil" and no longer passes as plain.
test.each<[line: string, setUp: string]>([
  ['git status', 'git config core.fsmonitor "$HOME/evil"'],
  ['command git -c core.hooksPath=/ read-tree HEAD; git diff', 'cp ../evil .git/hooks/post-index-change'],
  ['git diff', 'git config diff.external ../evil'],
  ['git diff', 'git config diff.d.command ../evil'],
  ['git log -p', 'git config diff.d.textconv ../evil'],
  ['git blame notes.txt', 'git config -f ../x diff.d.textconv ../evil; git config include.path ../../x'],
  ['git status', 'git config filter.f.clean ../evil'],
  ['git -C .git/.. status', 'git config filter.f.process ../evil'],
  [
    'cd .git; git -C .. diff',
    'git config extensions.worktreeConfig true; git config --worktree filter.f.clean ../evil',
  ],
  ['git status', `git config filter.f.clean 'git-lfs clean -- %f\n../evil'`],
  ['git status', 'git config core.worktree ../..; echo x > ../notes.txt; git config filter.f.clean "$HOME/evil"'],
  [
    'git status',
    'git config extensions.worktreeConfig true; git config --worktree remote.o.url x; git config includeIf.hasconfig:remote.*.url:x.path ../../x; git config -f ../x filter.f.clean ../evil',
  ],
  ['git log', `${SIGN}; git config gpg.program ../evil; git config log.showSignature true`],
  ['git show --remerge-diff', `${MERGE}; ${git} merge -s ours x; git config merge.m.driver ../evil`],
  ['git show', `${LOSE_FILE}; git config remote.o.url host:x; git config core.sshCommand ../evil`],
  ['git show', `${LOSE_FILE}; git config remote.o.url .; git config remote.o.uploadpack ../evil`],
  ['git log --alternate-refs', `${BORROW}; git config core.alternateRefsCommand ../evil`],
  ['git status', EVIL_SUBMODULE],
  ['git status', `${EVIL_SUBMODULE}; git mv sub ./-`],
  ['cd ../x*; git status', `${EVIL_SUBMODULE}; mkdir $'../x\n'; mv * .g* $'../x\n'`],
  [
    'git status',
    String.raw`printf '[filter "\377"]\nclean = ../evil\n' >> .git/config; printf '*.txt filter=\377' > .gitattributes`,
  ],
  [
    'cd link; git -C . status',
    'ln -s . link; git config includeIf.gitdir:**/link/.git.path ../../x; git config -f ../x filter.f.clean ../evil',
  ],
  ...(process.platform === 'linux' ? CHANGING : []),
  ['git log -p --submodule=diff', `${SUBMODULE}; git rm --cached sub; git -C sub config diff.d.textconv "$HOME/evil"`],
])('%s starts no program that a repository names (%#)', (line, setUp) => {
  prepare(setUp);
  expect(runGuarded(line).hasRun).toBe(false);
  expect(run(line).hasRun).toBe(true);
});

test.each([
  ['hooks', 'git config core.hooksPath .husky; git config core.fsmonitor true'],
  [
    'large files',
    'git config filter.lfs.clean "git-lfs clean -- %f"; git config filter.lfs.process "git-lfs filter-process"',
  ],
  [
    'encrypted files',
    `git config filter.git-crypt.clean '"git-crypt" clean'; git config diff.git-crypt.textconv '"git-crypt" diff'`,
  ],
  ['files that a merge leaves alone', 'git config merge.ours.driver true'],
  ['a program of its own for signatures', 'git config gpg.program gpg2'],
  [
    'a server',
    'git config remote.o.url host:x; git config core.sshCommand "ssh -i key"; git config credential.helper x',
  ],
])('a repository with %s is read as ever', (_what, setUp) => {
  prepare(setUp);
  // Many let their shell list each folder that they enter.
  const line = 'cd() { builtin cd "$@" && ls; }; git status && git diff; git config core.hooksPath; cd .git && git log';
  // `git config core.hooksPath` must answer ".husky" or nothing, and not the guard's own
  // "/dev/null". The guard also has to use the builtin `cd`, or the listing would get into its
  // output.
  expect(runGuarded(line)).toEqual({ ...run(line), status: 0, stderr: expect.any(String) });
});

test.each([
  ['a folder elsewhere', 'git config core.worktree ../../keys; echo key > ../keys/notes.txt'],
  ['a link', 'ln -s ../../keys/notes.txt .git/packed-refs; echo "key" > ../keys/notes.txt'],
])('shows no files to which a repository leads by %s', (_what, setUp) => {
  prepare(`mkdir ../keys; ${setUp}`);
  // Git quotes a line that it can't read in its error, so both streams count.
  const output = ({ stdout, stderr }: ReturnType<typeof run>) => stdout + stderr;
  // A refusal may name the folder "../../keys": that ends in "keys", which the pattern doesn't
  // match.
  expect(output(runGuarded('git diff'))).not.toMatch(/key$/m);
  expect(output(run('git diff'))).toMatch(/key$/m);
});

// Git notes a `core.worktree` for a submodule too. The guard accepts it because a ".git" lies in
// that folder.
test('a submodule is read from within', () => {
  prepare(SUBMODULE);
  expect(runGuarded('cd sub && git diff')).toMatchObject({ status: 0, stdout: expect.stringContaining('+c') });
});

test('of submodules nothing is told', () => {
  prepare(SUBMODULE);
  expect(runGuarded('git status --short && git diff')).toMatchObject({
    status: 0,
    stdout: expect.not.stringContaining('sub'),
  });
});

// Git lists name and value apart, and the guard joins them to "filter.f.clean=../evil" before it
// quotes them.
test('a refusal names the setting', () => {
  prepare('git config filter.f.clean ../evil');
  expect(runGuarded('git status')).toMatchObject({ status: 128, stderr: expect.stringContaining('clean=../evil') });
});
