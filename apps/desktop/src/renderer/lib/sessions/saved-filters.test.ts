// @vitest-environment happy-dom
import { afterEach, expect, test } from 'vitest';
import { KEYS, set } from '../storage.ts';
import { readGlobalFilters, toViewFilters } from './saved-filters.ts';

afterEach(() => localStorage.clear());

// Lists of ids become `include` entries, maps stay as they are, and null becomes an empty map at
// each level.
test.each([
  [{ flagged: { statuses: ['todo'], labels: [] } }, { flagged: { statuses: { todo: 'include' }, labels: {} } }],
  [{ flagged: { labels: { bug: 'exclude' } } }, { flagged: { labels: { bug: 'exclude' } } }],
  [
    { flagged: { labels: null }, archived: null },
    { flagged: { labels: {} }, archived: {} },
  ],
  [null, {}],
])('reads the saved filters %j', (stored, filters) => {
  expect(toViewFilters(stored)).toEqual(filters);
});

test('the two global lists filter all chats, unless that view has an entry', () => {
  set(KEYS.listFilter, ['done']);
  set(KEYS.labelFilter, ['bug']);
  expect(readGlobalFilters().allSessions).toEqual({ statuses: { done: 'include' }, labels: { bug: 'include' } });
  // The saved entry replaces the whole of `allSessions` and is not merged into it, so the `bug`
  // label from the global list is gone as well.
  set(KEYS.viewFilters, { allSessions: { statuses: ['todo'] } });
  expect(readGlobalFilters().allSessions).toEqual({ statuses: { todo: 'include' } });
});
