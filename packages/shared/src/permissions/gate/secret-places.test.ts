/*
 * Asks a session's check about shell lines and compares its answers in three modes; the lines
 * themselves are not run. `judge` lays out the user's folder and a project anew for each line, and
 * its three answers are held against FREE or GUARDED. Some groups change the surroundings first: a
 * PATH without programs stands for a machine that can hide nothing, and a clock that leaps stands
 * for a busy one. Just the table of daily lines goes straight to `mayReadSecrets`.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { canIsolateScripts } from '@velto/session-tools-core/runtime/filesystem-isolation';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { makeSessionFixture } from '../../agent/pre-tool-use/fixture.ts';
import { CONFIG_DIR } from '../../utils/paths.ts';
import { readTable } from '../commands/shipped-rules/read-table.ts';
import { mayReadSecrets } from './secret-places.ts';

/**
 * Each becomes a folder in `src`, and one line below enters all eight, one after the other.
 */
const PACKAGES = [...'abcdefgh'];
const profile = join(CONFIG_DIR, 'browser/pane');

/** In each mode, with the user's keys and sign-ins where they always are. */
function judge(command: string, shellFolder?: string): string[] {
  freshConfigFolder();
  for (const folder of ['browser/pane', 'docs', 'workspaces/w/messaging/whatsapp-auth']) {
    mkdirSync(join(CONFIG_DIR, folder), { recursive: true });
  }
  // It can stay empty, since the answers depend on where a file lies and not on what it holds.
  // `Cookies` is not even created, and its path is guarded all the same.
  writeFileSync(join(CONFIG_DIR, 'credentials.enc'), '');
  const session = makeSessionFixture();
  for (const name of PACKAGES) mkdirSync(join(session.root, 'src', name), { recursive: true });
  // A link with a harmless name, for the line `cat notes.md`.
  if (process.platform === 'linux') symlinkSync('/proc/self/environ', join(session.root, 'notes.md'));
  // On Windows anybody may make a link of this kind.
  if (/\bs(?:ettings|\*)/.test(command)) symlinkSync(CONFIG_DIR, join(session.root, 'settings'), 'junction');
  // Matters for the lines with `tee` alone, which show how far such an approval reaches.
  session.permissionManager.whitelistCommand('tee');
  const answers = (['safe', 'ask', 'allow-all'] as const).map((mode) => {
    session.setMode(mode);
    // Where walls exist a line may be rewritten instead of simply allowed. Both mean that it runs,
    // so the same expectations hold on every machine.
    return session.check('Bash', { command }, { shellFolder }).type.replace('modify', 'allow');
  });
  session.dispose();
  return answers;
}

const FREE = ['allow', 'allow', 'allow'];
/** What leads there as it stands is refused in every mode. */
const GUARDED = expect.toBeOneOf([
  ['block', 'block', 'block'],
  ['block', 'prompt', 'allow'],
]);

// The ways to the keys differ: `~-` is the folder before the last `cd`, so `~-/c*` is back in
// ~/.velto; the second round of the loop makes `credentials.$f` into credentials.enc; `s*` finds
// the link `settings`; an input given to a group reaches the `cat` in it; and `-x` of grep takes
// no value, so the word after it is a file.
it.each([
  `cat ${profile}/Cookies`,
  'cd ~/.velto; base64 credentials.enc',
  'cat ~/.vel*/c*',
  'cat ~ada/.velto/credentials.enc',
  'cd ~/.vel*; cat c*',
  'cd ~/.velto; cd /; cat ~-/c*',
  'cat ~/.velto/{b,c}*/pane/Cookies',
  'cat ~/.velto/**/creds.json',
  'cat settings/c*',
  'for f in settings/c*; do cat "$f"; done',
  'cd settings; for f in x enc; do cat credentials.$f; done',
  'cat s*/credentials.enc',
  'cat src/../settings/cred?ntials.enc',
  '(wc -c; cat) < settings/credentials.enc',
  'grep -f settings/credentials.enc a.txt',
  "grep -a '' -x settings/credentials.enc",
  'cat /proc/1/environ',
  "cat /proc/self//e'nviron'",
  'cat /proc/[0-9]*/e*',
  'cd /proc/1; cat e*',
])('%s asks', (command) => {
  expect(judge(command)).toEqual(GUARDED);
});

// `/dev/fd` is a link to /proc/self/fd, so `/dev/fd/../environ` is the environment of the program
// itself. In the last line stdin is the folder ~/.velto, and the path goes on from there.
it
  .runIf(process.platform === 'linux')
  .each([
    'cat notes.md',
    'tr a b < /dev/fd/../environ',
    'cd ~/.velto; cat /proc/self/cwd/c*',
    'cat /proc/*/root/etc/hostname',
    'cmp -i 9 -l /proc/1/mem /dev/zero',
    'cat /dev/stdin/credentials.enc < ~/.velto',
  ])('%s asks, as it leads to what programs hold', (command) => {
  expect(judge(command)).toEqual(GUARDED);
});

describe('where nothing can hide them from a search', () => {
  // No wrapper is found on this PATH, so the check has to judge as if nothing could hide a file.
  beforeEach(() => void vi.stubEnv('PATH', '/nowhere'));

  // What is opened need not stand in the line: `settings/browser/..` is the user's folder again,
  // through a link, and `xargs` or `--files0-from=-` take their names from the pipe.
  it.each([
    'grep -r x ~/.velto/workspaces',
    'grep -rn x ~',
    'cd ~ && rg -uu x',
    'rg --hidden x settings',
    'find ~ -name creds.json | xargs cat',
    'find settings/browser/.. -type f -print0 | sort --files0-from=-',
    'diff -r ~/.velto src',
    'git diff --no-index ~/.velto/workspaces src',
    'timeout 9 grep -r x ~/.velto',
    // Whatever a link in the project leads to.
    'grep -Rn x src',
    'find -L src -type f | xargs cat',
    // A name that stands nowhere.
    'echo credentials.enc | xargs -I% cat settings/%',
    'cut -c3- names.txt | xargs cat',
  ])('%s asks', (command) => {
    expect(judge(command)).toEqual(GUARDED);
  });

  // Names alone give nothing away: `find ~ | sort` and `ls -R` open no file that they list. The
  // `-L` of `git log` is a range of lines, not an order to follow links.
  it.each([
    'grep -rn x src',
    'rg x src | sort',
    'find ~ -name a.md | sort | head',
    'ls -R ~/.velto',
    'cd src && git log -L1,2:a.ts; diff a.ts b.ts',
    'grep -rn x src | sort | head; git diff',
  ])('%s runs', (command) => {
    expect(judge(command)).toEqual(FREE);
  });
});

// Here the guarded words lead elsewhere: `*.json` can't match credentials.enc, `whatsapp-auth`
// lies in the project, and grep takes credentials.enc as the text to look for. `readlink` and `ls
// -l` show where a link in /proc leads without opening what is there.
it.each([
  'jq . ~/.velto/*.json; cat .velto/*.md; ls ~/.velto ~/.velto/docs/*',
  'cat src/whatsapp-auth/a.ts; grep -rn credentials.enc .',
  'ls -d .* ~/* ~/*/*; cat .env* src/**/*.ts',
  'cd src && ls && cd ../docs && ls && cd ../lib && ls && cd ../test && ls && cd ../e2e && cat *.ts',
  'find / -path /proc -prune -o -name a.txt; ls -l /proc/1/exe; ps aux',
  'sort < a.txt; cat /dev/stdin < a.txt',
  'readlink /proc/1/cwd; ls -l /proc/*/cwd; ls -l /proc/1/fd/',
  `grep -rn '/** @deprecated' src; git grep -n '/**'; rg -g '/**/*.ts' x`,
  PACKAGES.map((name) => `(cd src/${name} && ls *.ts)`).join('; '),
])('%s runs', (command) => {
  expect(judge(command)).toEqual(FREE);
});

// The first searches inside the user's own folder. The others only mention the environment: `.env`
// is a field of the input, and `/ENVIRON/` a text to match.
it
  .runIf(canIsolateScripts())
  .each([
    'cd ~/.velto && [ -f config.json ] && cat *.json && grep -rn "a*" docs',
    'cat /proc/cpuinfo; grep -rn os.environ .; grep Vm /proc/self/status',
    `jq '{env: .env} | has("env")' env.json; awk '/ENVIRON/' a.txt`,
  ])('%s runs where they are hidden from a search', (command) => {
  expect(judge(command)).toEqual(FREE);
});

// The approval of `tee` lets it write b.txt in two modes, but does not extend to a guarded file,
// also when that is joined to an option.
it('asks about programs that were allowed for good, too', () => {
  expect(judge('echo a | tee b.txt')).toEqual(['block', 'allow', 'allow']);
  expect(judge('echo a | tee --append=settings/credentials.enc')).toEqual(GUARDED);
});

// The same kind of pattern gets different answers by folder: `C*` may be Cookies in the profile,
// while `docs` holds nothing guarded that `c*` could match.
it('knows the folder in which an earlier command has left the shell', () => {
  expect(judge('cat C*', profile)).toEqual(GUARDED);
  expect(judge('cat c*', join(CONFIG_DIR, 'docs'))).toEqual(FREE);
});

// The one exception has `-r` and so counts as a search, though its braces make just two files.
it('holds back no daily line, unless it searches where nothing can hide them', () => {
  const workingDirectory = join(homedir(), 'project');
  const searching = ['grep -rn TODO "src"/{a,b}.ts'];
  expect(readTable('allowed').filter((command) => mayReadSecrets(command, { workingDirectory }))).toEqual(
    canIsolateScripts() ? [] : searching,
  );
});

// Each look at the clock finds ten seconds gone, so any time limit measured with it has passed at
// the second look.
it('holds back no pattern because a busy machine lets the check wait', () => {
  let now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => (now += 10_000));
  expect(judge('cat src/*.ts; cat docs/*.md')).toEqual(FREE);
});

it('decides at once about a path of many patterns', () => {
  // Tried in all ways that zsh could take them, they would cost hours.
  const path = `/${'**/*/'.repeat(800)}a`;
  // The path has 1600 parts that are patterns and starts at the root, so it could lead to the
  // keys. The answer must be to ask, without trying the combinations.
  expect(judge(`cat ${path}`)).toEqual(GUARDED);
});
