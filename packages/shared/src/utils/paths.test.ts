import { homedir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { CONFIG_DIR, expandPath, isAbsolutePathForPlatform, pathStartsWith, toPortablePath } from './paths.ts';

const home = homedir();

describe('expandPath', () => {
  it.each([
    ['', undefined, ''],
    ['~', undefined, home],
    ['~/a/../b', undefined, join(home, 'b')],
    ['$HOME/x', undefined, join(home, 'x')],
    ['${HOME}/x', undefined, join(home, 'x')],
    ['$HOMEX', undefined, join(process.cwd(), '$HOMEX')],
    ['~user/x', '/base', '/base/~user/x'],
    ['rel', '/base', '/base/rel'],
  ])('%s (base %s) gives %s', (input, base, expected) => {
    expect(expandPath(input, base)).toBe(expected);
  });
});

it.each([
  ['win32', join(home, 'projects')],
  ['linux', '/base/~\\projects'],
] as const)('a backslash after the home folder counts on Windows only (%s)', (platform, expected) => {
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
  expect(expandPath('~\\projects', '/base')).toBe(expected);
});

it.each([
  ['', ''],
  [home, '~'],
  [`${home}/p/q`, '~/p/q'],
  [`${home}-other/p`, `${home}-other/p`],
  [`${home.toUpperCase()}/p`, `${home.toUpperCase()}/p`],
  ['/x/./y', '/x/y'],
])('toPortablePath(%s) gives %s', (input, expected) => {
  expect(toPortablePath(input)).toBe(expected);
});

it.each([
  ['/a/b/c', '/a/b', true],
  ['C:\\a\\b', 'C:\\a', true],
  ['/a/bc', '/a/b', false],
  ['/a/b', '/a/b', false],
  ['/a', '/', true],
  ['/a', '', false],
])('pathStartsWith(%s, %s) is %s', (file, folder, expected) => {
  expect(pathStartsWith(file, folder)).toBe(expected);
});

it.each([
  ['/a', 'linux', true],
  ['C:\\a', 'linux', false],
  ['C:\\a', 'win32', true],
  ['\\\\server\\share', 'win32', true],
  ['/a', 'win32', false],
  ['\\a', 'win32', false],
])('isAbsolutePathForPlatform(%s, %s) is %s', (path, platform, expected) => {
  expect(isAbsolutePathForPlatform(path, platform)).toBe(expected);
});

it('keeps test runs out of the real configuration folder', () => {
  expect(CONFIG_DIR).toContain('velto-test-');
});
