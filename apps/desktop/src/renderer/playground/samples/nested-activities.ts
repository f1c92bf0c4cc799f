/*
 * Turns nested tuples of tool calls into the flat activity lists in which a child points to its
 * parent by id. Calls are first flattened depth first, then given times by their place in the
 * result, so a parent comes before its steps.
 */
import type { ActivityItem } from '@velto/ui';

type Call = [id: string, toolName: string, toolInput: Record<string, unknown>, content: string, steps?: Call[]];

/**
 * The id doubles as toolUseId, and steps receive it as parentId; calls at the top have none. The
 * timestamp is a placeholder, because a nested call can't know how many calls precede it in the
 * whole list.
 */
const flatten = (calls: Call[], parentId?: string): ActivityItem[] =>
  calls.flatMap(([id, toolName, toolInput, content, steps = []]) => [
    { id, toolUseId: id, parentId, toolName, toolInput, content, type: 'tool', status: 'completed', timestamp: 0 },
    ...flatten(steps, id),
  ]);

/**
 * Steps of 500 ms from ten seconds ago: of the seven calls in multipleNestedTasks, the last has
 * index 6 and lies about 7 seconds back.
 */
const inOrder = (calls: Call[]): ActivityItem[] =>
  flatten(calls).map((activity, index) => ({ ...activity, timestamp: Date.now() - 10_000 + index * 500 }));

const LEGACY = { file_path: '/src/components/Legacy.tsx' };
const OAUTH = { file_path: '/src/auth/oauth.ts' };

export const multipleNestedTasks = inOrder([
  [
    'task-a',
    'Task',
    { description: 'Analyze code quality', subagent_type: 'Explore' },
    'Analysis complete',
    [
      ['grep-a1', 'Grep', { pattern: 'TODO|FIXME' }, '23 issues found'],
      ['read-a1', 'Read', LEGACY, 'Legacy code...'],
    ],
  ],
  [
    'task-b',
    'Task',
    { description: 'Fix identified issues', subagent_type: 'general-purpose' },
    'Issues fixed',
    [
      ['edit-b1', 'Edit', LEGACY, 'Removed deprecated code'],
      ['bash-b1', 'Bash', { command: 'npm run lint:fix', description: 'Auto-fix linting issues' }, 'Fixed 12 issues'],
      ['write-b1', 'Write', { file_path: '/src/components/Modern.tsx' }, 'Created new component'],
    ],
  ],
]);

const INNER_TASK: Call = [
  'task-inner',
  'Task',
  { description: 'Implement OAuth flow', subagent_type: 'general-purpose' },
  'OAuth implemented',
  [
    ['read-deep', 'Read', OAUTH, 'OAuth config...'],
    ['edit-deep', 'Edit', OAUTH, 'Added PKCE support'],
    ['write-auth', 'Write', { file_path: '/src/auth/callback.ts' }, 'Created callback handler'],
  ],
];

/**
 * Three levels deep. The list runs task-outer, task-inner, its three steps, then bash-test, whose
 * parent is task-outer again.
 */
export const deepNestedActivities = inOrder([
  [
    'task-outer',
    'Task',
    { description: 'Refactor authentication', subagent_type: 'Plan' },
    'Refactoring complete',
    [INNER_TASK, ['bash-test', 'Bash', { command: 'npm test', description: 'Run auth tests' }, 'All tests passed']],
  ],
]);
