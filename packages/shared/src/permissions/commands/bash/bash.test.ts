import { describe, expect, it } from 'vitest';
import type { CompiledBashPattern } from '../types.ts';
import { followCommandLine, judgeCommandLine, validateBashCommand, type SimpleCommand } from './index.ts';

const patterns = (...sources: string[]): CompiledBashPattern[] =>
  sources.map((source) => ({ source, regex: new RegExp(source) }));

const reading = patterns('^ls\\b', '^cat\\b', '^echo\\b', '^find\\b', '^awk\\b');

it.each([
  ['ls > out.txt', { type: 'redirect', op: '>', explanation: 'overwrites file contents', target: 'out.txt' }],
  ['ls >> out.txt', { type: 'redirect', op: '>>', explanation: 'appends to file', target: 'out.txt' }],
  ['ls >&-', { type: 'redirect', op: '>&', explanation: 'redirects file descriptors' }],
  ['cat <<EOF\nx\nEOF', { type: 'redirect', op: '<<', explanation: 'here-document could inject arbitrary content' }],
  ['cat < $(echo a)', { type: 'command_expansion' }],
  ['FOO=1 ls', { type: 'env_assignment' }],
  ['echo ${HOME}', { type: 'parameter_expansion' }],
  ['ls &', { type: 'background_execution' }],
  [
    'if true; then ls; fi',
    { type: 'parse_error', error: expect.stringContaining('Unsupported shell construct: "If"') },
  ],
  ['ls && rm notes.txt', { type: 'unsafe_command', command: 'rm notes.txt' }],
  ['find . -name "*.log" -delete', { type: 'unsafe_command', command: "find . -name '*.log' -delete" }],
  ['awk \'BEGIN { system("x") }\'', { type: 'unsafe_command' }],
  ['ls   "a  b"   \\-la', { type: 'unsafe_command', command: "ls 'a  b' -la" }],
])('tells why %j is refused', (line, reason) => {
  expect(validateBashCommand(line, reading, patterns('-la$'))).toEqual({
    allowed: false,
    reason: expect.objectContaining(reason),
  });
});

it('takes a pattern for a program, not for a folder of its name', () => {
  const own = patterns('^ls\\b', '^scripts/check\\.sh$');
  const isAllowed = (line: string) => validateBashCommand(line, own).allowed;
  expect(['ls/../evil.sh', 'ls/evil', 'scripts/check.sh', 'ls -la'].map(isAllowed)).toEqual([false, false, true, true]);
});

it.each([
  ['timeout 5 cat a', true],
  ['timeout 5 ls -R', false],
  ['find . -exec cat {} +', false],
])('judges what %j starts like a command of its own', (line, isAllowed) => {
  expect(validateBashCommand(line, reading, patterns('^ls -R')).allowed).toBe(isAllowed);
});

describe('when time runs out', () => {
  it.each(['^(a+)+$', '^(?=(a|a)*$)b'])('refuses instead of waiting for %s', (source) => {
    const line = `${'a'.repeat(60)}!`;
    // It would take years.
    expect(validateBashCommand(line, patterns(source, '^a')).allowed).toBe(false);
  });
});

it('refuses when the check itself fails', () => {
  const judge = () => {
    throw new Error('broken');
  };
  expect(judgeCommandLine('ls', judge)).toEqual({ allowed: false, reason: { type: 'parse_error', error: 'broken' } });
});

it('waits for a look at a slow drive, instead of reading the line again', () => {
  const heard: string[] = [];
  const look = ({ text }: SimpleCommand) => {
    heard.push(text);
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 30);
    return undefined;
  };
  expect(followCommandLine('cat a && ls', () => undefined, look)).toEqual({ allowed: true });
  expect(heard).toEqual(['cat a', 'ls']);
});
