import type { ActivityItem } from './turns.ts';

export interface TodoItem {
  content: string;
  status: 'pending' | 'in_progress' | 'completed';
  /** How the item reads while it is being done. */
  activeForm?: string;
}

const STATUSES: readonly unknown[] = ['pending', 'in_progress', 'completed'];

function isTodo(value: unknown): value is TodoItem {
  const item = value as Partial<TodoItem> | null;
  return typeof item?.content === 'string' && STATUSES.includes(item.status);
}

/** The agent's own list of steps, as its last call stated it. */
export function collectTodos(activities: ActivityItem[]): TodoItem[] | undefined {
  const call = activities.findLast(({ toolName, toolInput }) => toolName === 'TodoWrite' && toolInput?.todos);
  const todos = call?.toolInput?.todos;
  if (!Array.isArray(todos)) return undefined;
  const items = todos.filter(isTodo);
  return items.length > 0 ? items : undefined;
}
