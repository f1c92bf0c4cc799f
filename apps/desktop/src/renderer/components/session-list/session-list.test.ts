/*
 * Checks the logic behind the chat list without drawing it: filtering, grouping, day names, search
 * ranking, batches and label toggles. The filter and grouping tables share one small set of chats
 * and compare results as strings of joined ids, so a single string shows both membership and
 * order. Hooks run through `renderHook` and are unmounted after each test.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { SessionFilter } from '../../../shared/navigation-state.ts';
import type { SessionMeta } from '../../atoms/sessions/session-meta.ts';
import { useDayName } from '../../hooks/use-age.ts';
import { createSessionMatcher, withoutDeleted, type ListFilters } from '../../lib/sessions/session-filter.ts';
import { useLabelToggles } from '../chat/session-menu/use-label-toggles.ts';
import { runBatch } from './menus/run-batch.ts';
import { groupSessions } from './session-groups.ts';
import { rankSessions } from './session-ranking.ts';

const chat = (id: string, more: Partial<SessionMeta> = {}): SessionMeta => ({ id, workspaceId: 'w', ...more });
const idsOf = (sessions: SessionMeta[]) => sessions.map(({ id }) => id).join('');
const labelConfigs = [{ id: 'work', name: 'Work', children: [{ id: 'bug', name: 'Bug' }] }];
/**
 * Each chat has its own trait: `a` has no status and a folder that no test knows, `b` is unread
 * and in a project, `c` is archived, `d` is hidden.
 */
const CHATS = [
  chat('a', { labels: ['bug::3'], folderId: 'gone' }),
  chat('b', { labels: ['work'], sessionStatus: 'done', projectId: 'p', hasUnread: true }),
  chat('c', { isArchived: true, sessionStatus: 'done', folderId: 'f' }),
  chat('d', { hidden: true }),
];
const ALL: SessionFilter = { kind: 'allSessions' };

afterEach(cleanup);

test.each<[SessionFilter, ListFilters, string]>([
  [{ kind: 'state', stateId: 'todo' }, {}, 'a'],
  [{ kind: 'label', labelId: 'work' }, {}, 'ab'],
  [{ kind: 'archived' }, { statuses: { done: 'include' } }, 'c'],
  [ALL, { labels: { work: 'include', bug: 'exclude' } }, 'b'],
  [ALL, { labels: { work: 'include' }, statuses: { done: 'exclude' } }, 'a'],
  [ALL, { projects: { p: 'include' } }, 'b'],
  [ALL, { projects: { p: 'exclude' } }, 'a'],
])('%j with %j lists "%s"', (filter, filters, ids) => {
  expect(idsOf(CHATS.filter(createSessionMatcher(filter, { filters, labelConfigs })))).toBe(ids);
});

test.each([
  ['status', ['done', 'backlog'], 'status-done:bc status-todo:ad'],
  ['unread', [], 'unread-yes:b unread-no:acd'],
  ['folder', ['empty', 'f'], 'folder-empty: folder-f:c folder-__none__:abd'],
] as const)('groups by %s', (mode, known, expected) => {
  const groups = groupSessions(CHATS, mode, known);
  expect(groups.map(({ key, sessions }) => `${key}:${idsOf(sessions)}`).join(' ')).toBe(expected);
});

// The first chat sets the range that the day finder remembers; the third, one millisecond before
// midnight, has to fall out of it.
test('days part at local midnight', () => {
  const midnight = new Date(2026, 2, 5).getTime();
  const chats = [
    chat('a', { lastMessageAt: midnight + 1 }),
    chat('b', { lastMessageAt: midnight }),
    chat('c', { lastMessageAt: midnight - 1 }),
  ];
  expect(groupSessions(chats, 'date', []).map(({ sessions }) => idsOf(sessions))).toEqual(['ab', 'c']);
});

// The clock goes from 23:00 to 01:00 with no rerender from the test, so the hook must renew the
// name by itself.
test('after a night with the window open, yesterday is no longer called "Today"', () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 5, 23) });
  onTestFinished(() => void vi.useRealTimers());
  const { result } = renderHook(() => useDayName(new Date(2026, 2, 5).getTime()));
  expect(result.current).toBe('Today');
  act(() => vi.advanceTimersByTime(2 * 3_600_000));
  expect(result.current).toBe('Yesterday');
});

// Both `c` and `f` hold the query after a space and score 3, so they keep their given order. `b`
// beats `a` by 5 matches to 1, and `e` has none. `d` is an exact title but lies outside the view.
test('a search ranks titles before contents, the newest first, and the view before the rest', () => {
  const chats = [
    chat('a'),
    chat('b'),
    chat('c', { name: 'Fix the invoice export' }),
    chat('d', { name: 'Invoice' }),
    chat('e'),
    chat('f', { name: 'An invoice' }),
  ];
  const hits = new Map(Object.entries({ a: { matchCount: 1 }, b: { matchCount: 5 } }));
  const { matching, others } = rankSessions(chats, 'invoice', hits, ({ id }) => id !== 'd');
  expect([idsOf(matching), idsOf(others)]).toEqual(['cfba', 'd']);
});

// The second batch aborts in its very first call, yet sixteen ids have gone through by then; the
// other 84 are reported as left.
test('a batch goes on after a failure, stops when told, and names what is left', async () => {
  const ids = Array.from({ length: 100 }, (_, index) => String(index));
  const refuseOne = (id: string) => (id === '3' ? Promise.reject(new Error('read-only')) : Promise.resolve());
  expect(await runBatch(ids, refuseOne)).toEqual({ left: ['3'], error: new Error('read-only') });
  const stopper = new AbortController();
  const { left } = await runBatch(ids, async () => stopper.abort(), { signal: stopper.signal });
  expect(left).toEqual(ids.slice(16));
});

// `save` never settles, so both taps happen while the first is unanswered. The stale echo `['a']`
// must not take back `b`.
test('two label taps before the first echo keep both', () => {
  const sent: string[][] = [];
  const save = (entries: string[]) => new Promise(() => sent.push(entries));
  const { result, rerender } = renderHook((stored: string[]) => useLabelToggles('s', stored, save), {
    initialProps: [] as string[],
  });
  act(() => ['a', 'b'].forEach((id) => result.current.toggleLabel(id)));
  rerender(['a']);
  expect(sent).toEqual([['a'], ['a', 'b']]);
  expect([...result.current.appliedLabelIds]).toEqual(['a', 'b']);
});

// The label "gone" is missing from a list that has entries, so it goes. The project list is empty,
// which counts as still loading, so its filter stays.
test('a filter by what was deleted hides nothing, but waits for a list that is still loading', () => {
  const filters: ListFilters = { labels: { gone: 'include', bug: 'exclude' }, projects: { site: 'include' } };
  expect(withoutDeleted(filters, { statuses: [], labels: [{ id: 'bug' }], projects: [] })).toEqual({
    ...filters,
    labels: { bug: 'exclude' },
  });
});
