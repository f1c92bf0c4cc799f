/*
 * Decides in which column a task stands and sorts tasks into them, keeping their given order
 * within each.
 */
import type { KanbanColumnMeta, KanbanTask } from '../types.ts';

export const KANBAN_COLUMNS = [
  { id: 'todo', labelKey: 'kanban.column.todo' },
  { id: 'in-progress', labelKey: 'kanban.column.inProgress' },
  { id: 'done', labelKey: 'kanban.column.done' },
] as const;

export function statusToColumn(statusId: string): string {
  if (statusId === 'in-progress' || statusId === 'needs-review') return 'in-progress';
  return statusId === 'done' || statusId === 'cancelled' ? 'done' : 'todo';
}

export const columnLabel = ({ labelKey, name = '' }: KanbanColumnMeta, t: (key: string) => string): string =>
  labelKey ? t(labelKey) : name;

/** A task whose column is not shown stands in the first. */
export function placeTasks(columns: readonly KanbanColumnMeta[], tasks: readonly KanbanTask[]) {
  const buckets = new Map(columns.map(({ id }) => [id, [] as KanbanTask[]]));
  // Undefined when there are no columns; tasks are then dropped without an error.
  const [first] = buckets.values();
  for (const task of tasks) (buckets.get(task.column) ?? first)?.push(task);
  return buckets;
}
