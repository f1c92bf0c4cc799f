import { expect, test } from 'vitest';
import type { SessionMeta } from '../../../atoms/sessions/session-meta.ts';
import { cycleSort, moveColumn, orderedColumns } from '../../../lib/table-columns.ts';
import { readLayout, COLUMN_IDS } from '../table/table-model.ts';
import { assembleTasks, runStateOf } from './assemble-tasks.ts';
import { KANBAN_COLUMNS, placeTasks } from './placement.ts';

const statuses = [{ id: 'done', category: 'closed' }];
const meta = (id: string, fields: Partial<SessionMeta> = {}): SessionMeta => ({
  id,
  name: id,
  workspaceId: 'w',
  ...fields,
});
const nodes = ['a', 'qa-added', 'b'].map((id) => ({ id, title: id }));
const modelOf = ({ model = 'usual' }: SessionMeta) => model;
const sources = { statuses, specNodesBySlug: new Map([['spec', nodes]]), waiting: new Set(['retry']), modelOf };

test.each<[Partial<SessionMeta>, string]>([
  [{ sessionStatus: 'done', isProcessing: true }, 'done'],
  [{ sessionStatus: 'needs-review', messageCount: 2 }, 'failed'],
  [{ isProcessing: true, lastMessageRole: 'error' }, 'running'],
  [{ messageCount: 2, lastMessageRole: 'error' }, 'failed'],
  [{ messageCount: 2 }, 'done'],
  [{ lastMessageAt: 5 }, 'pending'],
])('a child with %o is %s', (fields, state) => expect(runStateOf(meta('child', fields), statuses)).toBe(state));

test('a tile has a row for each node, with its newest attempt, then its other children', () => {
  const child = (id: string, createdAt: number, taskNodeId?: string) =>
    meta(id, { parentSessionId: 'task', createdAt, taskNodeId });
  const children = [
    child('retry', 5, 'a'),
    child('first', 1, 'a'),
    child('added', 2),
    child('loose', 4),
    child('old', 3, 'gone'),
  ];
  const tasks = assembleTasks(
    [meta('task', { taskSlug: 'spec' }), meta('draft', { taskDraft: true }), ...children],
    sources,
  );
  expect(tasks).toMatchObject([{ id: 'task', hasPendingPrompt: true }]);
  expect(tasks[0]?.subtasks.map(({ id }) => id)).toEqual(['retry', 'added', 'node:b', 'old', 'loose']);
});

test.each<[Partial<SessionMeta>, boolean]>([
  [{ awaitsUser: true }, true],
  [{ taskRunId: 'r', kanbanColumn: 'in-progress', lastMessageRole: 'plan' }, true],
  [{ taskRunId: 'r', kanbanColumn: 'done', lastMessageRole: 'plan' }, false],
])('a tile whose subtask has %o shows that it waits: %s', (fields, hasPendingPrompt) => {
  const metas = [meta('task'), meta('child', { parentSessionId: 'task', ...fields })];
  expect(assembleTasks(metas, sources)).toMatchObject([{ hasPendingPrompt, subtasks: [{ hasPendingPrompt }] }]);
});

test('a stored column wins over the status, and an unknown one falls into the first', () => {
  const metas = [
    meta('lost', { kanbanColumn: 'gone', createdAt: 1 }),
    meta('moved', { kanbanColumn: 'todo', sessionStatus: 'done', createdAt: 2 }),
    meta('review', { sessionStatus: 'needs-review' }),
  ];
  const placed = placeTasks(KANBAN_COLUMNS, assembleTasks(metas, sources));
  expect([...placed.values()].map((tasks) => tasks.map(({ id }) => id))).toEqual([['moved', 'lost'], ['review'], []]);
});

test('the table keeps what is sound of a stored layout, and sorts by several columns', () => {
  expect(readLayout('nonsense').grouping).toEqual(['status']);
  const layout = readLayout({ sorting: [{ id: 'title', desc: false }], columnOrder: 7 });
  expect(moveColumn(orderedColumns(layout.columnOrder, COLUMN_IDS), 'title', 'project').slice(0, 3)).toEqual([
    'status',
    'project',
    'title',
  ]);
  expect(cycleSort(layout.sorting, 'title', false)).toEqual([{ id: 'title', desc: true }]);
  expect(cycleSort(layout.sorting, 'model', true).map(({ id }) => id)).toEqual(['title', 'model']);
});
