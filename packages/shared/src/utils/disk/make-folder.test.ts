import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { makeFolder } from './make-folder.ts';
import { forgetWorkspaceFolders, isWorkspaceAway, noteWorkspaceFolder } from './workspace-presence.ts';

let drive: string;
const root = () => join(drive, 'work');
const makeWorkspace = (id: string) => {
  mkdirSync(root());
  writeFileSync(join(root(), 'config.json'), JSON.stringify({ id }));
};
beforeEach(() => {
  drive = mkdtempSync(join(tmpdir(), 'velto-drive-'));
  makeWorkspace('ours');
  noteWorkspaceFolder(root());
});
afterEach(() => {
  forgetWorkspaceFolders();
  rmSync(drive, { recursive: true });
});

it('makes nothing in the place of a workspace that has gone', () => {
  expect(makeFolder(join(root(), 'a/b'))).toBe(join(root(), 'a'));
  renameSync(root(), `${root()}-away`);
  expect(() => makeFolder(join(root(), 'a/b'))).toThrow(root());
  expect(existsSync(root())).toBe(false);
  renameSync(`${root()}-away`, root());
  expect(makeFolder(join(root(), 'a/c'))).toBe(join(root(), 'a/c'));
});

it('takes another workspace in the same place for none of its own', () => {
  renameSync(root(), `${root()}-away`);
  makeWorkspace('other');
  expect(isWorkspaceAway(root())).toBe(true);
  expect(() => makeFolder(join(root(), 'labels'))).toThrow(root());
  expect(readdirSync(root())).toEqual(['config.json']);
  rmSync(root(), { recursive: true });
  // A copy of it, as from a backup.
  makeWorkspace('ours');
  expect(isWorkspaceAway(root())).toBe(false);
});
