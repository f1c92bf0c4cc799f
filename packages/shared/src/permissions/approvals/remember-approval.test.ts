import { expect, it } from 'vitest';
import { coverageOf } from './remember-approval.ts';

it.each([
  ['cd app && npm test', 'npm test', { program: 'npm' }],
  ['curl -e https://a.example/ https://b.example', undefined, { host: 'a.example' }],
  ['rm -r a', undefined, null],
  ['/bin/rm a', undefined, null],
  ["'/my tools/rm' a", undefined, null],
  ['C:/Windows/System32/CMD.exe /c del a', undefined, null],
  ['curl.exe https://a.example/', undefined, { host: 'a.example' }],
  ['curl -s localhost:3000/a', undefined, { host: 'localhost' }],
  ['sudo bash check.sh', undefined, null],
  ['FOO=1 make', undefined, null],
])('tells what a yes for good to %j covers', (command, uncoveredCommand, coverage) => {
  expect(coverageOf({ type: 'bash', toolName: 'Bash', command, uncoveredCommand })).toEqual(coverage);
});

it('covers a tool for all files, and nothing of a browser', () => {
  const question = { type: 'file_write', toolName: 'Write', command: '/a/notes.md' } as const;
  expect(coverageOf(question)).toEqual({ tool: 'Write' });
  expect(coverageOf({ toolName: 'browser_tool', command: 'Buy' })).toBeNull();
});
