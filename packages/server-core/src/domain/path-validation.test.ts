/*
 * Tests the path checks for Linux, macOS and Windows on any system, by passing in the platform and
 * a small made-up file system.
 */
import { expect, it } from 'vitest';
import { isValidWorkingDirectory, isValidWorkspaceRootPath, validatePathFormat } from './path-validation.ts';

const FOLDERS = ['/', '/home', 'C:\\', 'C:\\work'];
const FILES = ['/home/file', 'C:\\work\\file'];
/**
 * Throws for an unknown path, as statSync does, since the checks take a throw for a missing path.
 */
const stat = (path: string) => {
  if (![...FOLDERS, ...FILES].includes(path)) throw new Error('ENOENT');
  return { isDirectory: () => FOLDERS.includes(path) };
};

it.each([
  ['/home', 'linux', true],
  [' /home ', 'darwin', true],
  ['home', 'linux', false],
  ['C:\\work', 'linux', false],
  ['\\\\server\\share', 'linux', false],
  ['', 'linux', false],
  ['C:\\work', 'win32', true],
  ['\\\\server\\share', 'win32', true],
  ['\\\\server', 'win32', false],
  ['/home', 'win32', false],
] as const)('path %j on %s: %s', (path, platform, valid) => {
  expect(validatePathFormat(path, platform).valid).toBe(valid);
});

// For "/home/new/folder" the workspace check climbs past two missing folders to "/home" and
// accepts. For "/home/file/new" it meets a file first and refuses.
it.each([
  ['/home', true, true],
  ['/home/file', false, false],
  ['/home/new/folder', false, true],
  ['/home/file/new', false, false],
])('%s as a working directory: %s, as a workspace: %s', (path, directory, workspace) => {
  expect(isValidWorkingDirectory(path, 'linux', stat).valid).toBe(directory);
  expect(isValidWorkspaceRootPath(path, 'linux', stat).valid).toBe(workspace);
});
