export interface TodoItem {
  content: string;
  status: 'pending' | 'in_progress' | 'completed';
  /** How the item reads while it is being done. */
  activeForm?: string;
}

const STATUSES: readonly unknown[] = ['pending', 'in_progress', 'completed'];

function isTodo(value: unknown): value is TodoItem {
  const item = value as Partial<TodoItem> | null;
  return (
    typeof item?.content === 'string' && typeof (item.activeForm ?? '') === 'string' && STATUSES.includes(item.status)
  );
}

/** The steps that a call of TodoWrite states. */
export function readTodos(input: Record<string, unknown> | undefined): TodoItem[] {
  return Array.isArray(input?.todos) ? input.todos.filter(isTodo) : [];
}

/** "2/5 · Writing the test" */
export function summarizeTodos(todos: TodoItem[]): string | undefined {
  if (todos.length === 0) return undefined;
  const done = todos.filter(({ status }) => status === 'completed').length;
  const current = todos.find(({ status }) => status === 'in_progress');
  return [`${done}/${todos.length}`, current && (current.activeForm ?? current.content)].filter(Boolean).join(' · ');
}

/** The agent's own list of steps, as its last call stated it. */
export function collectTodos(
  activities: { toolName?: string; toolInput?: Record<string, unknown> }[],
): TodoItem[] | undefined {
  const call = activities.findLast(({ toolName, toolInput }) => toolName === 'TodoWrite' && toolInput?.todos);
  const todos = readTodos(call?.toolInput);
  return todos.length > 0 ? todos : undefined;
}
