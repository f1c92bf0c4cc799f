/*
 * Exercises the folder storage against real files in a temporary directory, with no mocks. Each
 * test gets its own empty root, calls the storage functions as a caller would, then checks both
 * what the loaders return and what lies on disk. The later tests write damaged or odd files by
 * hand first, to pin down when reading gives an empty list, when a change is refused and when the
 * old text is kept in a copy.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  createEntityFolder,
  createFolder,
  createProjectFolder,
  deleteFolder,
  loadEntityFolders,
  loadWorkspaceFolders,
  loadWorkspaceProjectFolders,
  setEntityFolder,
  updateEntityFolder,
  updateFolder,
  updateProjectFolder,
} from './storage.ts';
import type { EntityFolderKind } from './types.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-folders-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test('folders of sessions and projects are created, changed in their place and deleted', () => {
  // The name is trimmed, and one that is blank after trimming becomes 'Folder'. A missing
  // projectId is stored as null.
  const first = createFolder(root, { name: '  Work  ', color: '#fff' });
  const second = createFolder(root, { name: '   ', projectId: 'p1' });
  expect(first).toMatchObject({ id: expect.stringMatching(/^fold_[0-9a-f]{8}$/), name: 'Work', projectId: null });
  expect(second).toMatchObject({ name: 'Folder', projectId: 'p1' });

  // The patch tries to replace id and createdAt, which must survive; the null name keeps 'Work',
  // while the unknown field is stored.
  updateFolder(root, first.id, { id: 'x', createdAt: 0, name: null, extra: 1 });
  // An empty string is a real name here: the fallback to the old name applies to null and
  // undefined alone.
  updateFolder(root, second.id, { name: '' });
  expect(loadWorkspaceFolders(root)).toMatchObject([
    { id: first.id, createdAt: first.createdAt, name: 'Work', extra: 1 },
    { name: '' },
  ]);
  expect(() => updateFolder(root, 'gone', {})).toThrow('Folder not found: gone');
  deleteFolder(root, first.id);
  expect(loadWorkspaceFolders(root)).toHaveLength(1);

  expect(createProjectFolder(root, { name: 'P' }).id).toMatch(/^pfold_/);
  expect(() => updateProjectFolder(root, 'gone', {})).toThrow('Project folder not found: gone');
});

test('an entity is in one folder of its kind', () => {
  const a = createEntityFolder(root, 'skill', { name: 'A' });
  const b = createEntityFolder(root, 'skill', { name: 'B' });
  const members = () => loadEntityFolders(root, 'skill').map(({ memberIds }) => memberIds);
  setEntityFolder(root, 'skill', 's1', a.id);
  setEntityFolder(root, 'skill', 's2', a.id);
  // One call changes two folders: s1 leaves A and joins B.
  setEntityFolder(root, 'skill', 's1', b.id);
  expect(members()).toEqual([['s2'], ['s1']]);
  const file = join(root, 'skill-folders.json');
  const before = readFileSync(file, 'utf8');
  // s1 is in B already and s3 is in no folder, so neither call has anything to change and the file
  // must keep its bytes, timestamps included.
  setEntityFolder(root, 'skill', 's1', b.id);
  setEntityFolder(root, 'skill', 's3', null);
  expect(readFileSync(file, 'utf8')).toBe(before);
  setEntityFolder(root, 'skill', 's1', 'no-folder');
  expect(members()).toEqual([['s2'], []]);

  // memberIds and extra in the patch are ignored, so s2 stays a member. The time comes from the
  // result because the clock can't be predicted.
  const updated = updateEntityFolder(root, 'skill', a.id, { color: null, memberIds: [], extra: 1 });
  expect(updated).toEqual({ ...a, color: null, memberIds: ['s2'], updatedAt: updated.updatedAt });
});

test('a kind that is none touches no file', () => {
  // The cast gets a value past the compiler that would lead out of root once it is part of a file
  // name.
  const kind = '../x' as EntityFolderKind;
  expect(() => createEntityFolder(root, kind, { name: 'A' })).toThrow('Invalid entity folder kind');
  expect(readdirSync(root)).toEqual([]);
});

test('what is no list reads as empty and is not written over', () => {
  // Neither text parses as JSON. Loading gives an empty list, but creating has to throw, or the
  // new list would replace what is still in the file.
  for (const text of ['[{"id":"fold_1"', '[{']) {
    for (const name of ['folders.json', 'project-folders.json', 'flow-folders.json'])
      writeFileSync(join(root, name), text);
    expect([loadWorkspaceFolders(root), loadWorkspaceProjectFolders(root), loadEntityFolders(root, 'flow')]).toEqual([
      [],
      [],
      [],
    ]);
    expect(() => createFolder(root, { name: 'A' })).toThrow("can't be read");
    expect(() => createEntityFolder(root, 'flow', { name: 'A' })).toThrow("can't be read");
    expect(readFileSync(join(root, 'folders.json'), 'utf8')).toBe(text);
  }
  // A name that is no string reads as '', an entry without an id is dropped, and missing memberIds
  // become an empty list.
  writeFileSync(join(root, 'skill-folders.json'), '[{"id":"old","name":{"en":"Old"}},{"name":"No id"}]');
  expect(loadEntityFolders(root, 'skill')).toEqual([{ id: 'old', name: '', memberIds: [] }]);
  expect(existsSync(join(root, 'source-folders.json'))).toBe(false);
});

// These texts hold nothing worth keeping, so the new folder takes their place and no copy is left
// beside the file.
test.each(['', '\0\0', '{}'])('a file without a word in it hinders no new folder: %j', (text) => {
  writeFileSync(join(root, 'project-folders.json'), text);
  const { id } = createProjectFolder(root, { name: 'A' });
  expect(loadWorkspaceProjectFolders(root)).toMatchObject([{ id }]);
  expect(readdirSync(root)).toEqual(['project-folders.json']);
});

test('an entry that is none hinders no change, and a copy keeps it', () => {
  // Two of the three entries are no folders. The change to 'a' goes through, and the former text
  // is kept whole in one copy for each file.
  const text = '["Mine", null, {"id": "a", "name": "A"}]';
  for (const name of ['folders.json', 'skill-folders.json']) writeFileSync(join(root, name), text);
  updateFolder(root, 'a', { name: 'B' });
  setEntityFolder(root, 'skill', 's1', 'a');
  expect(loadWorkspaceFolders(root)).toMatchObject([{ id: 'a', name: 'B' }]);
  expect(loadEntityFolders(root, 'skill')).toMatchObject([{ id: 'a', memberIds: ['s1'] }]);
  const copies = readdirSync(root).filter((name) => name.includes('.unreadable-'));
  expect(copies.map((name) => readFileSync(join(root, name), 'utf8'))).toEqual([text, text]);
});
