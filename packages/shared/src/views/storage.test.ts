/*
 * Exercises the views file in a temporary workspace folder: seeding, taking over smart labels, and
 * files written by hand with mistakes. Each test gets a folder of its own, and the state passes
 * from step to step through the files on disk.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { buildViewContext, compileAllViews, evaluateViews } from './evaluation.ts';
import { listViews, saveViews } from './storage.ts';

let root: string;
let file: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-views-'));
  file = join(root, 'views.json');
  mkdirSync(join(root, 'labels'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const ids = () => listViews(root).map(({ id }) => id);
/**
 * `other` stands for a key that the code doesn't know; it has to survive when the smart labels are
 * removed.
 */
const smartLabels = (labels: unknown) =>
  writeFileSync(
    join(root, 'labels', 'config.json'),
    JSON.stringify({ version: 1, labels: [], other: 1, smartLabels: labels }),
  );

test('a workspace starts with four views that work', () => {
  expect(ids()).toEqual(['view-new', 'view-plan', 'view-explore', 'view-processing']);
  // These four fields satisfy one default view each.
  const context = buildViewContext({
    hasUnread: true,
    lastMessageRole: 'plan',
    permissionMode: 'safe',
    isProcessing: true,
  });
  expect(evaluateViews(context, compileAllViews(listViews(root)))).toHaveLength(4);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ version: 1, views: { length: 4 } });
  // An empty list is a choice that was saved, unlike a missing file, so the defaults must not come
  // back.
  saveViews(root, []);
  expect(ids()).toEqual([]);
});

test('smart labels become views, also when there are none', () => {
  smartLabels([{ id: 'smart-new', name: 'N', extra: 1 }, { id: 'custom-1' }]);
  expect(listViews(root)).toEqual([
    { id: 'view-new', name: 'N', extra: 1 },
    { id: 'custom-1', name: 'custom-1' },
  ]);
  expect(JSON.parse(readFileSync(join(root, 'labels', 'config.json'), 'utf8'))).toEqual({
    version: 1,
    labels: [],
    other: 1,
  });
  // The labels are looked at only while there is no views file.
  rmSync(file);
  smartLabels([]);
  // The first call migrates the empty list, and the second reads what was saved; neither may seed
  // the defaults.
  expect([ids(), ids()]).toEqual([[], []]);
});

test('a file with a mistake shows the default views and is not saved over', () => {
  writeFileSync(file, '{"views": [');
  expect(ids()).toHaveLength(4);
  expect(() => saveViews(root, [])).toThrow("can't be read");
  expect(readFileSync(file, 'utf8')).toBe('{"views": [');
  // Valid JSON but no settings, so there are no views and no fallback to the defaults.
  writeFileSync(file, 'null');
  expect(ids()).toEqual([]);
  // The null entry is dropped before ids are given out, so the remaining view becomes `view-1`,
  // not `view-2`.
  const text = '{"views": [null, {"name": "Mine", "expression": "isFlagged"}]}';
  writeFileSync(file, text);
  const [mine] = listViews(root);
  expect(mine).toEqual({ id: 'view-1', name: 'Mine', expression: 'isFlagged' });
  saveViews(root, [mine!]);
  // The null entry makes the old file unsound, so saving must leave a copy of its exact text.
  const copies = readdirSync(root).filter((name) => name.startsWith('views.json.unreadable-'));
  expect(copies.map((name) => readFileSync(join(root, name), 'utf8'))).toEqual([text]);
});
