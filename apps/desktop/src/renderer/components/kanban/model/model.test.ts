/*
 * Follows sessions from the flat list to what the board and the table show: the state of a child,
 * the rows of a tile, its column, and the table's groups and sorting. The board cases share one
 * spec with three nodes and a set of waiting sessions, and override only what they are about.
 * Expected lists are compared in order, since the order of rows, tiles and groups is part of what
 * is promised.
 */
import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import type { NodeRunState } from '@velto/shared/tasks/triggers';
import { expect, test } from 'vitest';
import type { SessionMeta } from '../../../atoms/sessions/session-meta.ts';
import { cycleSort, moveColumn, orderedColumns } from '../../../lib/table-columns.ts';
import { readLayout, COLUMN_IDS, subtaskLabel, toLines } from '../table/table-model.ts';
import type { KanbanTask, TaskLookups } from '../types.ts';
import { assembleTasks, runStateOf } from './assemble-tasks.ts';
import { KANBAN_COLUMNS, placeTasks } from './placement.ts';

const statuses = [{ id: 'done', category: 'closed' }];
const meta = (id: string, fields: Partial<SessionMeta> = {}): SessionMeta => ({
  id,
  name: id,
  workspaceId: 'w',
  ...fields,
});
/**
 * The id "qa-added" is what a session "added" gets when its subtask is added on the tile, so that
 * child is tied to its node without a taskNodeId.
 */
const nodes = ['a', 'qa-added', 'b'].map((id) => ({ id, title: id }));
const modelOf = ({ model = 'usual' }: SessionMeta) => model;
const sources = {
  statuses,
  specNodesBySlug: new Map([['spec', nodes]]),
  runs: {},
  waiting: new Set(['retry']),
  modelOf,
};

// Several cases set two signals that disagree, to fix which one wins.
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
  // Out of order on purpose, so that only sorting by createdAt can give the expected rows.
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
  // The draft and the children make no tiles of their own, and the waiting "retry" marks its
  // parent.
  expect(tasks).toMatchObject([{ id: 'task', hasPendingPrompt: true }]);
  // Node "a" shows "retry" (5) rather than "first" (1), "qa-added" adopts "added", and "b" has no
  // session and gets a placeholder id. The leftovers follow by age: "old" (3), then "loose" (4).
  expect(tasks[0]?.subtasks.map(({ id }) => id)).toEqual(['retry', 'added', 'node:b', 'old', 'loose']);
});

test('the rows of a task say what its last run says, whatever became of the chats of the one before', () => {
  const step = (id: string, state: NodeRunState, awaitingApproval?: true) => ({
    id,
    state,
    attempt: 1,
    awaitingApproval,
  });
  const run: TaskRunSnapshotDto = {
    slug: 'spec',
    runId: 'run-2',
    taskId: 'spec',
    status: 'paused',
    tokensUsed: 0,
    nodes: [step('a', 'done'), step('qa-added', 'skipped'), step('b', 'pending', true)],
    // A run that was resumed no longer names those that were done by then.
    replicas: [step('a#0', 'done')],
  };
  // Reading usage before its declaration is fine here, as child is first called after it.
  const child = (id: string, taskRunId: string, taskNodeId: string) =>
    meta(id, { parentSessionId: 'task', taskRunId, taskNodeId, sessionStatus: 'done', tokenUsage: usage });
  const usage = { costUsd: 0.01 } as SessionMeta['tokenUsage'];
  const metas = [
    meta('task', { taskSlug: 'spec', tokenUsage: usage, lastMessageAt: 5 }),
    child('old', 'run-1', 'b'),
    { ...child('one', 'run-2', 'a#0'), lastMessageAt: 9 },
    child('two', 'run-2', 'a#1'),
    meta('helper', { parentSessionId: 'one', tokenUsage: usage }),
  ];
  const [task] = assembleTasks(metas, { ...sources, runs: { spec: run } });
  // The cost is 5 times 0.01: the task, its three children, and the helper below one of them. The
  // chat of the earlier run gets no row, yet its cost still counts.
  expect(task).toMatchObject({ hasPendingPrompt: true, costUsd: 0.05, lastMessageAt: 9 });
  // Both replicas fall under "a"; with no creation dates they keep their order, and the last one,
  // "two", is shown. The closed chat "old" belongs to run-1, so "b" stays pending without a
  // session.
  expect(task?.subtasks.map(({ title, runState, sessionId }) => [title, runState, sessionId])).toEqual([
    ['a', 'done', 'two'],
    ['qa-added', 'skipped', undefined],
    ['b', 'pending', undefined],
  ]);
  // The skipped step counts as finished beside the done one.
  expect(subtaskLabel(task!)).toBe('2/3');
});

test('a stored column wins over the status, and an unknown one falls into the first', () => {
  const metas = [
    meta('lost', { kanbanColumn: 'gone', createdAt: 1 }),
    meta('moved', { kanbanColumn: 'todo', sessionStatus: 'done', createdAt: 2 }),
    meta('review', { sessionStatus: 'needs-review' }),
  ];
  const placed = placeTasks(KANBAN_COLUMNS, assembleTasks(metas, sources));
  // "moved" comes before "lost" because it is newer, and the last column has its empty bucket all
  // the same.
  expect([...placed.values()].map((tasks) => tasks.map(({ id }) => id))).toEqual([['moved', 'lost'], ['review'], []]);
});

test('the table keeps what is sound of a stored layout, and sorts by several columns', () => {
  expect(readLayout('nonsense').grouping).toEqual(['status']);
  // The unusable column order must not cost the sound sorting beside it.
  const layout = readLayout({ sorting: [{ id: 'title', desc: false }], columnOrder: 7 });
  expect(moveColumn(orderedColumns(layout.columnOrder, COLUMN_IDS), 'title', 'project').slice(0, 3)).toEqual([
    'status',
    'project',
    'title',
  ]);
  // Without the last argument set, a click turns the direction of the sorted column; with it,
  // another column is added behind the first.
  expect(cycleSort(layout.sorting, 'title', false)).toEqual([{ id: 'title', desc: true }]);
  expect(cycleSort(layout.sorting, 'model', true).map(({ id }) => id)).toEqual(['title', 'model']);
});

test('the table has tasks whose run is open in a group of their own, after those that are to be done', () => {
  const lookups = {
    statuses: ['todo', 'done'].map((id) => ({ id })),
    projectsById: new Map(),
  } as unknown as TaskLookups;
  const task = (id: string, statusId: string, openRun?: string) => ({ id, statusId, openRun }) as KanbanTask;
  const tasks = [task('a', 'done'), task('b', 'todo', 'running'), task('c', 'todo')];
  const keys = toLines(tasks, readLayout({}), lookups, new Set()).map(({ key }) => key);
  expect(keys).toEqual(['status:todo', 'task:c', 'status:in-progress', 'task:b', 'status:done', 'task:a']);
});
