/*
 * Runs the label operations against real files in a temporary workspace. Most tests seed a tree,
 * change it through the exported functions and read it back from disk, so they cover saving as
 * well as the change itself. Several also check that a refused change leaves the file as it was.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sessionPersistenceQueue } from '../sessions/persistence-queue.ts';
import { createSession, loadSession } from '../sessions/storage.ts';
import { saveLabelConfig } from './config.ts';
import {
  createLabel,
  deleteLabel,
  ensureLabelsExist,
  ensureTaskItemLabel,
  ensureTaskLabel,
  getLabel,
  listLabels,
  listLabelsFlat,
  moveLabel,
  reorderLabels,
  updateLabel,
} from './store.ts';
import type { LabelConfig } from './types.ts';

let root: string;
let file: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-labels-'));
  file = join(root, 'labels', 'config.json');
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * Replaces the whole tree, so a test can seed again halfway through.
 */
const seed = (...labels: LabelConfig[]) => saveLabelConfig(root, { version: 1, labels });
const ids = () => listLabelsFlat(root).map(({ id }) => id);

test('ids are made from names and numbered when taken', () => {
  seed();
  const create = (name: string, parentId?: string) => createLabel(root, { name, parentId }).id;
  // 'bug!' loses its mark and becomes 'bug', the third of that id. The last two names have no
  // Latin letters and share the fallback 'label'.
  expect(['Bug', 'Bug', 'bug!', 'Q3 Roadmap!!', 'バグ', 'ошибка'].map((name) => create(name))).toEqual([
    'bug',
    'bug-2',
    'bug-3',
    'q3-roadmap',
    'label',
    'label-2',
  ]);
  expect(create(`${'a'.repeat(29)} tail`)).toBe(`${'a'.repeat(29)}-`);
  expect(create('Child', 'bug')).toBe('child');
  expect(getLabel(root, 'bug')!.children).toMatchObject([{ id: 'child' }]);
  expect(() => create('Lost', 'nowhere')).toThrow("Parent label 'nowhere' not found");
});

test('a deleted label goes with its subtree, and from every session at once', async () => {
  seed({ id: 'area', name: 'Area', children: [{ id: 'ui', name: 'UI', children: [{ id: 'chat', name: 'Chat' }] }] });
  const both = await createSession(root, { labels: ['area', 'bug', 'chat::1', 'chat::2'] });
  const other = await createSession(root, { labels: ['bug'] });
  // Fails before anything is saved, so the tree is still whole for the deletion that follows.
  await expect(deleteLabel(root, 'nothing')).rejects.toThrow("Label 'nothing' not found");
  // Both counts come from the first session: 'area' is one, and the two 'chat' entries together
  // are the other. 'bug' lies outside the subtree and stays.
  expect(await deleteLabel(root, 'area')).toEqual({ stripped: 2 });
  expect(ids()).toEqual([]);
  expect([both, other].map(({ id }) => loadSession(root, id)!.labels)).toEqual([['bug'], ['bug']]);
});

test('deleting a label tells of a session that could not be written', async () => {
  seed({ id: 'area', name: 'Area' });
  await createSession(root, { labels: ['area'] });
  // Makes the session write fail while the label file can still be saved.
  const flush = vi.spyOn(sessionPersistenceQueue, 'flush').mockRejectedValue(new Error('disk full'));
  await expect(deleteLabel(root, 'area')).rejects.toThrow('1 of its sessions: disk full');
  flush.mockRestore();
  // With the real flush back, the queue is emptied before afterEach removes the folder.
  await sessionPersistenceQueue.flushAll();
});

test('changing, ordering and moving', () => {
  seed(
    { id: 'a', name: 'A', valueType: 'number', children: [{ id: 'a1', name: 'A1' }] },
    { id: 'b', name: 'B' },
    { id: 'c', name: 'C' },
  );
  // An empty string is a key that is present without a type, which removes the old one.
  expect(updateLabel(root, 'a', { name: 'New', valueType: '' })).not.toHaveProperty('valueType');
  expect(() => moveLabel(root, 'a', 'a1')).toThrow("Cannot move label 'a' into its own descendant 'a1'");
  // A label is not its own descendant, so the move gets as far as taking 'a' out and then finds no
  // target.
  expect(() => moveLabel(root, 'a', 'a')).toThrow("Target parent 'a' not found");
  moveLabel(root, 'b', 'a1');
  // The two refused moves saved nothing, so 'a1' is still there to receive 'b'.
  expect(ids()).toEqual(['a', 'a1', 'b', 'c']);
  // Without a parent, 'b' goes to the end of the root: a, c, b. The reordering then names b and a,
  // and c follows them.
  moveLabel(root, 'b');
  reorderLabels(root, null, ['b', 'a']);
  expect(listLabels(root).map(({ id }) => id)).toEqual(['b', 'a', 'c']);
  const before = readFileSync(file, 'utf8');
  // 'c' exists, but at the root and not among the children of 'a'.
  expect(() => reorderLabels(root, 'a', ['c'])).toThrow("Invalid label ID for reorder: 'c'");
  expect(() => reorderLabels(root, 'b', [])).toThrow("Parent label 'b' has no children");
  expect(readFileSync(file, 'utf8')).toBe(before);
});

test('every task gets a label of its own under the task label', () => {
  seed({ id: 'x', name: 'Old', children: [{ id: 'task', name: 'Task' }] });
  // A nested label doesn't count as the task label, yet it holds the id 'task', so the new root
  // label gets 'task-2'.
  expect(ensureTaskLabel(root)).toBe('task-2');
  // The root is found by its trimmed, lowercased name. Its children give the numbers 1, 7 and 0,
  // since letter case and outer spaces are ignored and 'Notes' has no number.
  seed({
    id: 'work-items',
    name: ' task ',
    valueType: 'number',
    children: ['TASK-alpha-1', 'task-beta-7 ', 'Notes'].map((name, index) => ({ id: `t${index}`, name })),
  });
  // The highest number is 7, so this one gets 8. Only the first four words of the title are used.
  expect(ensureTaskItemLabel(root, 'Fix the login page redirect bug')).toEqual({
    rootId: 'work-items',
    itemId: 'task-fix-the-login-page-8',
    name: 'TASK-fix-the-login-page-8',
  });
  // Looking up the task label has removed its number type along the way.
  expect(getLabel(root, 'work-items')).not.toHaveProperty('valueType');
  // A title without usable letters falls back to the word 'task'.
  expect(ensureTaskItemLabel(root, '??').name).toBe('TASK-task-9');
  expect(ensureTaskItemLabel(root, 'Menü aufräumen').name).toBe('TASK-menu-aufraumen-10');
});

test('labels that an automation names are made when missing', () => {
  seed({ id: 'bug', name: 'Bug' });
  // One label that exists, two that get made, and one whose text is no valid id and is passed on
  // without making a label.
  const entries = ['bug', 'sprint::Q1', 'Not Valid', 'new-thing::5'];
  expect(ensureLabelsExist(root, entries)).toEqual(entries);
  expect(listLabels(root).map(({ name }) => name)).toEqual(['Bug', 'Sprint', 'New Thing']);
});

test('a missing label whose id is too long to keep is made only once', () => {
  // The new label's id is cut to 30 characters and no longer equals the one in the entry, so the
  // second call has to find the label by its name.
  const entries = ['a-label-with-an-id-of-more-than-thirty-letters::1'];
  expect(ensureLabelsExist(root, entries)).toEqual(ensureLabelsExist(root, entries));
});

// The first text breaks off and is not JSON; the second parses, but its children are a number
// instead of a list.
test.each(['{ "labels": [', '{"labels":[{"id":"a","children":7}]}'])(
  'a file with a mistake is not saved over: %s',
  async (text) => {
    mkdirSync(join(root, 'labels'));
    writeFileSync(file, text);
    const changes = [
      () => createLabel(root, { name: 'New' }),
      () => deleteLabel(root, 'bug'),
      () => ensureTaskItemLabel(root, 'x'),
    ];
    // The async wrapper turns a synchronous throw, as from createLabel, into a rejection, so all
    // three changes are checked in the same way.
    for (const change of changes)
      await expect(async () => change()).rejects.toThrow(
        `Nothing was changed, because this file can't be read: ${file}`,
      );
    expect(readFileSync(file, 'utf8')).toBe(text);
    // The deletion stopped at the label file and never got to the sessions.
    expect(existsSync(join(root, 'sessions'))).toBe(false);
  },
);
