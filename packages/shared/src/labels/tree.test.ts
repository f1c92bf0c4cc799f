/*
 * Checks the label tree functions that work in memory, through the module that re-exports them.
 * One small tree serves most tests; it has a branch three levels deep, a task label known only by
 * its name and a label without children.
 */
import { expect, test } from 'vitest';
import {
  buildLabelTree,
  findTaskItemLabelId,
  flattenLabels,
  flattenLabelsWithParentPath,
  getDescendantIds,
  getLabelDisplayName,
  matchesLabelFilter,
  removeNodeFromTree,
  shortenLabelNames,
  toggleLabelInList,
} from './tree.ts';
import type { LabelConfig } from './tree.ts';

/**
 * Leaves `children` out when none are given, so that comparisons see no extra key.
 */
const label = (id: string, children?: LabelConfig[], name = id): LabelConfig => ({
  id,
  name,
  ...(children && { children }),
});
/**
 * A function rather than a constant, because removeNodeFromTree edits the tree it is given.
 */
const tree = () => [
  label('area', [label('ui', [label('chat')]), label('api')]),
  label('work-items', [label('task-login', [label('sub')]), label('nested', undefined, 'Task')], ' Task '),
  label('bug'),
];

test('finding, naming and listing labels', () => {
  expect(flattenLabels(tree()).map(({ id }) => id)).toEqual([
    'area',
    'ui',
    'chat',
    'api',
    'work-items',
    'task-login',
    'sub',
    'nested',
    'bug',
  ]);
  expect(getDescendantIds(tree(), 'area')).toEqual(['ui', 'chat', 'api']);
  expect(getDescendantIds(tree(), 'bug')).toEqual([]);
  expect(getLabelDisplayName(tree(), 'needs-review')).toBe('Needs Review');
  // Index 2 is 'chat', as parents come before their children.
  expect(flattenLabelsWithParentPath(tree())[2]).toMatchObject({ label: { id: 'chat' }, parentPath: 'area / ui / ' });
  expect(buildLabelTree(tree())[0]).toMatchObject({ fullId: 'area', children: [{ fullId: 'ui' }, { fullId: 'api' }] });
});

test('an endless name is cut at every depth, never within a character', () => {
  // The emoji takes two UTF-16 units, the 100th and 101st, so a plain cut at 100 would split it.
  // The result keeps the 99 letters before it.
  const [shown] = shortenLabelNames([label('a', [label('b', undefined, `${'x'.repeat(99)}😀${'y'.repeat(2000)}`)])]);
  expect(shown).toEqual(label('a', [label('b', undefined, `${'x'.repeat(99)}…`)]));
});

test('a label is taken out with everything beneath it', () => {
  const labels = tree();
  expect(removeNodeFromTree(labels, 'ui')?.children?.[0]?.id).toBe('chat');
  // 'chat' left the tree together with 'ui'.
  expect(removeNodeFromTree(labels, 'chat')).toBeUndefined();
  expect(getDescendantIds(labels, 'area')).toEqual(['api']);
});

test('the task label is a root label, by id or by name', () => {
  // The order of the entries decides: 'bug' is not under the task label, and 'sub::4' comes before
  // 'task-login'.
  expect(findTaskItemLabelId(['bug', 'sub::4', 'task-login'], tree())).toBe('sub');
  // Here the label with the id 'task' is not at the root, so it is passed over.
  expect(findTaskItemLabelId(['task-login'], [label('area', [label('task', [label('task-login')])])])).toBeUndefined();
  expect(findTaskItemLabelId([], tree())).toBeUndefined();
});

// A filter takes in labels below its own but not above. An id without a definition still matches
// itself, and the session is in project 'p1' throughout.
test.each([
  [['chat::1'], { labelId: 'area' }, true],
  [['area'], { labelId: 'ui' }, false],
  [['gone'], { labelId: 'gone' }, true],
  [['gone'], { labelId: '__all__' }, true],
  [[], { labelId: '__all__' }, false],
  [['bug'], { labelId: 'bug', projectId: 'p1' }, true],
  [['bug'], { labelId: 'bug', projectId: 'p2' }, false],
])('a session with %j under the filter %j: %s', (labels, filter, expected) => {
  expect(matchesLabelFilter({ labels, projectId: 'p1' }, filter, tree())).toBe(expected);
});

test('toggling removes every entry of the label, or adds it', () => {
  expect(toggleLabelInList(['priority::1', 'bug', 'priority::2'], 'priority')).toEqual(['bug']);
  expect(toggleLabelInList(['bug'], 'priority')).toEqual(['bug', 'priority']);
});
