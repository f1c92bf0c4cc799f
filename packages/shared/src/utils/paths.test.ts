/*
 * Checks how paths are expanded, shortened and compared, against the real home folder and working
 * directory of whoever runs the tests. Expected values are mostly built with join and resolve, so
 * that they carry the separators of the system at hand.
 */
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { CONFIG_DIR, expandPath, isAbsolutePathForPlatform, pathStartsWith, toPortablePath } from './paths.ts';

const home = homedir();

describe('expandPath', () => {
  // "$HOMEX" is another variable and "~user" another account: both stay as they are and count as
  // relative names.
  it.each([
    ['', undefined, ''],
    ['~', undefined, home],
    ['~/a/../b', undefined, join(home, 'b')],
    ['$HOME/x', undefined, join(home, 'x')],
    ['${HOME}/x', undefined, join(home, 'x')],
    ['$HOMEX', undefined, join(process.cwd(), '$HOMEX')],
    ['~user/x', '/base', resolve('/base/~user/x')],
    ['rel', '/base', resolve('/base/rel')],
  ])('%s (base %s) gives %s', (input, base, expected) => {
    expect(expandPath(input, base)).toBe(expected);
  });
});

it('a backslash after the home folder counts on Windows only', () => {
  if (process.platform !== 'win32') expect(expandPath('~\\projects', '/base')).toBe('/base/~\\projects');
  // Registered before the platform is faked, so that a failed expectation cannot leave later tests
  // on a false Windows.
  onTestFinished(() => void vi.restoreAllMocks());
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  expect(expandPath('~\\projects', '/base')).toBe(join(home, 'projects'));
});

// A folder that merely begins with the home folder's name, or differs from it in case, is not
// below it.
it.each([
  ['', ''],
  [home, '~'],
  [join(home, 'p/q'), '~/p/q'],
  [join(`${home}-other`, 'p'), join(`${home}-other`, 'p')],
  [join(home.toUpperCase(), 'p'), join(home.toUpperCase(), 'p')],
  ['/x/./y', join('/x/y')],
])('toPortablePath(%s) gives %s', (input, expected) => {
  expect(toPortablePath(input)).toBe(expected);
});

// A folder does not lie below itself, and "/a/bc" shares only letters with "/a/b".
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

// The platform is an argument, so both sets of rules can be tested on one system. On Windows a
// leading slash alone names no drive and does not count.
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

// CONFIG_DIR is read once on import, so the environment has to be set before anything loads the
// module.
it('keeps test runs out of the real configuration folder', () => {
  expect(CONFIG_DIR).toContain('velto-test-');
});
