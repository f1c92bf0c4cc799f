/*
 * Judges command lines with `session.check` in a scratch session, to see when code from the
 * session's own folders may run. `judge` makes a new session for each call, allows the same
 * programs by approvals and by rules, and returns the answers for Explore and Ask in that order.
 * As the programs are allowed, a refusal comes from where their code lies. Two tests build a
 * session of their own, since they need other approvals or rules.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { normalizePath } from '@velto/core/paths';
import { expect, it } from 'vitest';
import { makeSessionFixture } from '../../agent/pre-tool-use/fixture.ts';
import { rememberApproval } from '../approvals/remember-approval.ts';

const PROGRAMS = ['node', 'python3', 'npm', 'make', 'pytest', 'cp', './build.sh'];

/** In Explore by the user's own rules, and in Ask by approvals. */
function judge(command: string, shellFolder = 'project', workingFolder = 'project'): string[] {
  const session = makeSessionFixture();
  const ownFolder = join(session.root, 'sessions/s');
  const project = join(session.root, 'project');
  const workingDirectory = join(session.root, workingFolder);
  mkdirSync(project);
  for (const name of PROGRAMS) session.permissionManager.whitelistCommand(name);
  session.permissionManager.updateWorkingDirectory(workingDirectory);
  // As shells read them, also on Windows.
  const [own, open] = [ownFolder, project].map(normalizePath) as [string, string];
  const input = { command: command.replaceAll('SESSION', own).replaceAll('PROJECT', open) };
  const place = { workingDirectory, shellFolder: join(session.root, shellFolder) };
  session.setMode('ask');
  // Asked before the rules are written, so that they can't decide the answer in Ask.
  const inAsk = session.check('Bash', input, place).type;
  // With "node -e" they would allow anything.
  session.writeRules({
    allowedBashPatterns: PROGRAMS.map((name) => `^(?!.* -[ce] )${name.replaceAll('.', '\\.')}\\b`),
  });
  session.setMode('safe');
  const inExplore = session.check('Bash', input, place).type;
  session.dispose();
  // A call that is let through in a changed form counts as allowed.
  return [inExplore, inAsk].map((type) => type.replace('modify', 'allow'));
}

// The code may be named as a file, by an option, or not at all: after `cd`, `make` takes what the
// folder holds.
it.each([
  'node SESSION/data/a.js',
  "node 'SESSION/data/a;b.js'",
  'timeout 60 python3 -u SESSION/downloads/a.py',
  'python3 -m pytest SESSION/data',
  'cd SESSION/data && npm test',
  'cd SESSION/plans; make',
  'cd ../sessions/s/data && ./build.sh --version',
  'make -C SESSION/data',
  'npm --prefix=SESSION/data test',
])('does not run unasked what nobody has seen: %s', (command) => {
  expect(judge(command)).toEqual(['block', 'prompt']);
});

it.each(['npm test', 'cd SESSION/data && ls -la', 'make test > /dev/null; cat SESSION/data/a.js'])(
  'lets the project work with such files: %s',
  (command) => {
    expect(judge(command)).toEqual(['allow', 'allow']);
  },
);

it.each(['python3 --version', 'node -v && npm -v', 'cd PROJECT && npm test'])(
  'lets the project run while the shell is still among such files: %s',
  (command) => {
    // Compared with the answer from the project, since only the starting folder must make no
    // difference.
    const elsewhere = judge(command);
    expect(judge(command, 'sessions/s/data')).toEqual(elsewhere);
    expect(judge(command, 'sessions/s/data', 'sessions/s/data')).toEqual(elsewhere);
  },
);

it('asks once more about a program that was allowed for good, and then no longer', () => {
  const session = makeSessionFixture();
  const { permissionManager: manager } = session;
  session.setMode('ask');
  const ask = (command: string) => session.check('Bash', { command });
  manager.whitelistCommand('node');
  manager.whitelistCommand('make');
  const question = ask('node sessions/s/data/a.js');
  if (question.type !== 'prompt') throw new Error('Nobody was asked');
  // The question's own type is "prompt"; what is remembered needs the kind of prompt instead.
  rememberApproval(manager, { ...question, type: question.promptType, toolName: 'Bash' });
  session.writeRules({ allowedBashPatterns: ['^pytest\\b'] });
  const lines = [
    'node sessions/s/data/b.js',
    'node a.js',
    'make -C sessions/s/data',
    'pytest',
    'pytest sessions/s/data',
  ];
  const later = lines.map((line) => ask(line).type.replace('modify', 'allow'));
  session.dispose();
  // The approval covers another file for node, but not make. The rule lets pytest run in the
  // project, yet not on the session's folder.
  expect(later).toEqual(['allow', 'allow', 'prompt', 'allow', 'prompt']);
});

// The shell drops the empty quotes, so `c""d -` is `cd -`, and "~-" is the folder before the last
// `cd`. Both lead back to "data".
it.each(['cd PROJECT; c""d - && make', 'cd PROJECT && node ~-/a.js'])(
  'follows the shell back to such files: %s',
  (command) => {
    expect(judge(command, 'sessions/s/data')).toEqual(['block', 'prompt']);
  },
);

// "^python3 " also allows `-c` and `-e`, so a file adds nothing to what python3 may do. Make takes
// no code that way, and stays blocked though its rule is as wide.
it('lets a program run such files that may run any code by the rules', () => {
  const session = makeSessionFixture();
  session.writeRules({ allowedBashPatterns: ['^python3 ', '^make '] });
  session.setMode('safe');
  const lines = ['python3 sessions/s/data/a.py', 'make -C sessions/s/data'];
  const refused = lines.filter((command) => session.check('Bash', { command }).type === 'block');
  session.dispose();
  expect(refused).toEqual(lines.slice(1));
});
