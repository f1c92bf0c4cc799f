/*
 * Defines the columns of the task table and turns tasks into the lines it shows. One record gives
 * each column its label, width, sort value and, where it can be grouped, its group. The stored
 * layout is checked against the same column ids before use. toLines then sorts, groups and
 * flattens the tasks accordingly.
 */
import { getModelShortName } from '@velto/shared/config/models';
import { z } from 'zod';
import { sortRows } from '../../../lib/table-columns.ts';
import { isSettled, type KanbanTask, type TaskLookups } from '../types.ts';

interface TaskColumn {
  labelKey: string;
  width: number;
  /** What it sorts by. */
  value: (task: KanbanTask, lookups: TaskLookups) => string | number;
  /**
   * Its presence is what offers the column in the grouping menu.
   */
  group?: (task: KanbanTask, lookups: TaskLookups) => string;
}

const projectName = (task: KanbanTask, { projectsById }: TaskLookups) =>
  projectsById.get(task.projectId ?? '')?.name ?? '';
const modelName = (task: KanbanTask) => getModelShortName(task.model);

/** Most workspaces have no such status; their open runs stand together all the same, as in the board's column. */
export const IN_PROGRESS = 'in-progress';

const statusGroup = ({ statusId, openRun }: KanbanTask) => (openRun && statusId === 'todo' ? IN_PROGRESS : statusId);

function statusRank(task: KanbanTask, { statuses }: TaskLookups): number {
  const indexOf = (statusId: string) => statuses.findIndex(({ id }) => id === statusId);
  const group = statusGroup(task);
  const index = indexOf(group);
  if (index >= 0) return index;
  return group === IN_PROGRESS ? indexOf('todo') + 0.5 : statuses.length;
}

/**
 * Also the set of ids a stored layout may name.
 */
export const COLUMN_IDS = ['title', 'status', 'project', 'model', 'subtasks', 'activity'] as const;
export type ColumnId = (typeof COLUMN_IDS)[number];

export const TASK_COLUMNS: Record<ColumnId, TaskColumn> = {
  title: { labelKey: 'tasks.title', width: 360, value: (task) => task.title },
  status: { labelKey: 'sessionMenu.status', width: 150, value: statusRank, group: statusGroup },
  project: { labelKey: 'tasks.project', width: 150, value: projectName, group: projectName },
  model: { labelKey: 'tasks.model', width: 130, value: modelName, group: modelName },
  subtasks: { labelKey: 'kanban.subtasks', width: 120, value: (task) => task.subtasks.length },
  activity: { labelKey: 'kanban.activity', width: 120, value: (task) => task.lastMessageAt ?? 0 },
};

const columnId = z.enum(COLUMN_IDS);
/**
 * Each field falls back by itself, so bad widths do not cost the sorting. Within a field it is all
 * or nothing: one unknown id in columnOrder empties that list.
 */
const Layout = z.object({
  sorting: z.array(z.object({ id: columnId, desc: z.boolean() })).catch([]),
  columnVisibility: z.record(z.string(), z.boolean()).catch({}),
  columnOrder: z.array(columnId).catch([]),
  columnSizing: z.record(z.string(), z.number().positive()).catch({}),
  grouping: z.array(columnId).catch(['status']),
});
export type TableLayout = z.output<typeof Layout>;

export interface LayoutProps {
  layout: TableLayout;
  onChange: (patch: Partial<TableLayout>) => void;
}

/** Whatever is missing or damaged takes its default. */
export const readLayout = (stored: unknown): TableLayout => Layout.safeParse(stored).data ?? Layout.parse({});

export const widthOf = (layout: TableLayout, id: ColumnId): number => layout.columnSizing[id] ?? TASK_COLUMNS[id].width;

/** How many are done, as the task's tile counts them. */
export function subtaskLabel({ subtasks, subtaskTotal = 0 }: KanbanTask): string {
  // The larger count wins, as the list may hold fewer than the total: 3 listed, 2 of them settled,
  // total 5 gives "2/5".
  const total = Math.max(subtaskTotal, subtasks.length);
  const done = subtasks.filter(isSettled).length;
  return total === 0 ? '' : `${done}/${total}`;
}

export type TableLine = { key: string; task: KanbanTask } | { key: string; group: string; count: number };

export function toLines(
  tasks: readonly KanbanTask[],
  layout: TableLayout,
  lookups: TaskLookups,
  closed: ReadonlySet<string>,
): TableLine[] {
  const [groupId] = layout.grouping;
  const groupOf = groupId && TASK_COLUMNS[groupId].group;
  // Groups follow the user's sort direction for that column if there is one, otherwise ascending.
  const groupOrder = layout.sorting.find(({ id }) => id === groupId) ?? (groupId && { id: groupId, desc: false });
  const sorting = groupOrder ? [groupOrder, ...layout.sorting] : layout.sorting;
  const sorted = sortRows(tasks, sorting, (task, id) => TASK_COLUMNS[id].value(task, lookups));
  const rowsOf = (members: KanbanTask[]) => members.map((task) => ({ key: `task:${task.id}`, task }));
  if (!groupOf) return rowsOf(sorted);
  // Map.groupBy keeps groups in the order first met, so the sort above, led by the group's column,
  // also orders the headers.
  return [...Map.groupBy(sorted, (task) => groupOf(task, lookups))].flatMap(([group, members]): TableLine[] => {
    // The column is part of the key, so closing a status group does not close a project of the
    // same name.
    const key = `${groupId}:${group}`;
    return [{ key, group, count: members.length }, ...(closed.has(key) ? [] : rowsOf(members))];
  });
}
