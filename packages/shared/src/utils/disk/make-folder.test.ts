/*
 * Checks that folders and files are not made where a known workspace used to be. A temporary
 * folder plays the drive, and renaming the workspace inside it plays the drive going away and
 * coming back. Before each test the workspace is noted while it is present; that note is state of
 * the process, so it is cleared afterwards.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { untilWritten } from './awaited-writes.ts';
import { saveTextFile } from './file-queue.ts';
import { makeFolder } from './make-folder.ts';
import {
  forgetWorkspaceFolders,
  isWorkspaceAway,
  noteWorkspaceAway,
  noteWorkspaceFolder,
} from './workspace-presence.ts';

let drive: string;
const root = () => join(drive, 'work');
/**
 * Throws if the folder is still there, so a test has to move or remove the old workspace first.
 */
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
  // The first call left "a" behind and it came back with the workspace, so now "a/c" is the first
  // missing folder.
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

it.each([
  ['nothing', () => {}],
  ['an empty folder', () => mkdirSync(root())],
  ['another workspace', () => makeWorkspace('other')],
])('saves nothing where the workspace was, with %s there now, also after a look at it', async (_what, replace) => {
  renameSync(root(), `${root()}-away`);
  noteWorkspaceAway(root());
  replace();
  const before = readdirSync(drive, { recursive: true });
  const save = () => {
    makeFolder(root());
    saveTextFile(join(root(), 'config.json'), '{"id":"new"}');
  };
  expect(save).toThrow(root());
  // The async wrapper turns an error thrown at once into a rejection too.
  await expect((async () => untilWritten(save))()).rejects.toThrow(root());
  expect(readdirSync(drive, { recursive: true })).toEqual(before);
  // In the case of "nothing" there is no folder to remove, which `force` lets pass.
  rmSync(root(), { recursive: true, force: true });
  renameSync(`${root()}-away`, root());
  await untilWritten(save);
  expect(readFileSync(join(root(), 'config.json'), 'utf8')).toContain('new');
});
