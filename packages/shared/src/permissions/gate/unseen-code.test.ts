import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { makeSessionFixture } from '../../agent/pre-tool-use/fixture.ts';

const PROGRAMS = ['node', 'python3', 'npm', 'make', 'pytest', 'cp', './build.sh'];

/** In Explore by the user's own rules, and in Ask by approvals. */
function judge(command: string): string[] {
  const session = makeSessionFixture();
  const ownFolder = join(session.root, 'sessions/s');
  const project = join(session.root, 'project');
  mkdirSync(project);
  for (const name of PROGRAMS) session.permissionManager.whitelistCommand(name);
  session.permissionManager.updateWorkingDirectory(project);
  const input = { command: command.replaceAll('SESSION', ownFolder) };
  const place = { workingDirectory: project, shellFolder: project };
  session.setMode('ask');
  const inAsk = session.check('Bash', input, place).type;
  session.writeRules({ allowedBashPatterns: PROGRAMS.map((name) => `^${name.replaceAll('.', '\\.')}\\b`) });
  session.setMode('safe');
  const inExplore = session.check('Bash', input, place).type;
  session.dispose();
  return [inExplore, inAsk].map((type) => type.replace('modify', 'allow'));
}

it.each([
  'node SESSION/data/a.js',
  'timeout 60 python3 -u SESSION/downloads/a.py',
  'python3 -m pytest SESSION/data',
  'cd SESSION/data && npm test',
  'cd SESSION/plans; make',
  'cd ../sessions/s/data && ./build.sh',
  'make -C SESSION/data',
  'npm --prefix=SESSION/data test',
])('does not run unasked what nobody has seen: %s', (command) => {
  expect(judge(command)).toEqual(['block', 'prompt']);
});

it.each([
  'npm test',
  'node scripts/convert.js SESSION/data/in.json',
  'cd SESSION/data && ls -la',
  'make test > /dev/null; cat SESSION/data/a.js',
])('lets the project work with such files: %s', (command) => {
  expect(judge(command)).toEqual(['allow', 'allow']);
});
