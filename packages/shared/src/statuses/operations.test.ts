/*
 * Tests the changes to a status list against a real temporary folder, together with what they do
 * to the sessions that use a status. Each test starts without a status file and so from the
 * default list. Session updates pass through a shared queue, which tests flush where they need the
 * written result.
 */
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { sessionPersistenceQueue } from '../sessions/persistence-queue.ts';
import { createSession, loadSession, updateSessionMetadata } from '../sessions/storage.ts';
import { createStatus, deleteStatus, reorderStatuses, resetToDefaults, updateStatus } from './operations.ts';
import { loadStatusConfig } from './store.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-statuses-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * Gives the stored order of each id, without sorting by it.
 */
const orders = () => Object.fromEntries(loadStatusConfig(root).statuses.map(({ id, order }) => [id, order]));

test('a new status comes last, under a free id', () => {
  const create = (label: string) => createStatus(root, { label, category: 'open' });
  // The defaults take the orders 0 to 4 and already hold "needs-review", hence order 5 and the
  // suffix 2.
  expect(create('Needs Review')).toMatchObject({ id: 'needs-review-2', order: 5, isFixed: false, isDefault: false });
  // The Japanese label leaves no letter or digit for an id, so the fallback "status" is used.
  expect([create('Needs Review').id, create('待機').id]).toEqual(['needs-review-3', 'status']);
});

test.each([
  [() => updateStatus(root, 'done', { category: 'open' }), 'Cannot change category of fixed status'],
  [() => updateStatus(root, 'gone', {}), "Status 'gone' not found"],
  [() => deleteStatus(root, 'todo'), "Cannot delete fixed status 'todo'"],
  [() => deleteStatus(root, 'backlog'), "Cannot delete default status 'backlog'. Modify it instead."],
  [() => reorderStatuses(root, ['done', 'gone']), 'Invalid status ID: gone'],
])('%s is refused', async (change, message) => {
  // Some of these changes throw at once and deleteStatus rejects; the async wrapper turns both
  // into a rejection.
  await expect(async () => change()).rejects.toThrow(message);
  expect(orders()).toEqual({ backlog: 0, todo: 1, 'needs-review': 2, done: 3, cancelled: 4 });
});

test('what may change does', () => {
  // A fixed status accepts its own category again; only a different one is refused.
  expect(updateStatus(root, 'done', { category: 'closed', label: 'Shipped' }).label).toBe('Shipped');
  expect(updateStatus(root, 'backlog', { category: 'closed' }).category).toBe('closed');
  reorderStatuses(root, ['done', 'todo', 'cancelled']);
  // Listed ids get their position, 0 to 2. The others keep 0 and 2, so two statuses may share an
  // order.
  expect(orders()).toEqual({ backlog: 0, todo: 1, 'needs-review': 2, done: 0, cancelled: 2 });
});

test('sessions leave a status that goes away', async () => {
  const { id: custom } = createStatus(root, { label: 'Blocked', category: 'open' });
  const { id: other } = createStatus(root, { label: 'Parked', category: 'open' });
  const sessions = await Promise.all(
    [custom, custom, other, 'needs-review', undefined].map((sessionStatus) => createSession(root, { sessionStatus })),
  );
  const stored = async () => {
    await sessionPersistenceQueue.flushAll();
    return sessions.map(({ id }) => loadSession(root, id)!.sessionStatus);
  };
  expect(await deleteStatus(root, custom)).toEqual({ migrated: 2 });
  expect(await stored()).toEqual(['todo', 'todo', other, 'needs-review', undefined]);
  await resetToDefaults(root);
  // The reset drops "Parked" but keeps needs-review, and a session without a status is not given
  // one.
  expect(await stored()).toEqual(['todo', 'todo', 'todo', 'needs-review', undefined]);
});

test('a session that has just moved on keeps its new status', async () => {
  const { id: custom } = createStatus(root, { label: 'Blocked', category: 'open' });
  const { id } = await createSession(root, { sessionStatus: custom });
  // The update is still under way when the deletion looks for affected sessions, so the newer
  // "done" has to count.
  await Promise.all([updateSessionMetadata(root, id, { sessionStatus: 'done' }), deleteStatus(root, custom)]);
  expect(loadSession(root, id)!.sessionStatus).toBe('done');
});

test('a session that could not be moved is told', async () => {
  const { id: custom } = createStatus(root, { label: 'Blocked', category: 'open' });
  const { id } = await createSession(root, { sessionStatus: custom });
  const deleting = deleteStatus(root, custom);
  const folder = join(root, 'sessions', id);
  // deleteStatus has run up to its first await and started the session's update; taking the folder
  // away now makes the write fail.
  renameSync(folder, join(root, 'away'));
  await expect(deleting).rejects.toThrow('could not be taken off 1 of its sessions');
  // Puts the folder back and empties the queue before the root is removed.
  renameSync(join(root, 'away'), folder);
  await sessionPersistenceQueue.flushAll();
});

test('a file with a mistake is only replaced by a reset', async () => {
  const file = join(root, 'statuses', 'config.json');
  mkdirSync(join(root, 'statuses'));
  writeFileSync(file, '{ "statuses": [');
  expect(() => createStatus(root, { label: 'New', category: 'open' })).toThrow("can't be read");
  // The refused change must leave the broken text untouched, for its owner to repair.
  expect(readFileSync(file, 'utf8')).toBe('{ "statuses": [');
  await resetToDefaults(root);
  expect(Object.keys(orders())).toHaveLength(5);
});
