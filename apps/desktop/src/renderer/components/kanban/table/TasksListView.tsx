/*
 * Shows tasks as a virtual list of two-line rows, with the title above a line of details. A click
 * anywhere in a row opens the task, except on the chat button, which keeps its click to itself.
 */
import { VirtualList } from '../../ui/lists/virtual-list.tsx';
import type { KanbanTask, TaskActions, TaskLookups } from '../types.ts';
import { ChatButton, TaskCell } from './cells.tsx';

export interface TaskViewProps {
  tasks: readonly KanbanTask[];
  lookups: TaskLookups;
  actions: TaskActions;
}

/**
 * Kept outside the component, so the list gets the same function on each render.
 */
const idOf = ({ id }: KanbanTask) => id;
/**
 * The order here is the order on the second line, where cells that render nothing are hidden.
 */
const DETAILS = ['status', 'project', 'subtasks', 'activity'] as const;

export function TasksListView({ tasks, lookups, actions }: TaskViewProps) {
  return (
    <VirtualList
      placeId="task list"
      items={tasks}
      getKey={idOf}
      estimateSize={60}
      className="flex-1"
      renderItem={(task) => (
        <div
          className="border-line hover:bg-fill-1 flex items-center gap-3 border-b px-4 py-2"
          onClick={() => actions.onTaskClick?.(task.id)}
        >
          <div className="min-w-0 flex-1">
            <div className="flex items-center gap-1.5">
              <TaskCell column="title" task={task} lookups={lookups} />
            </div>
            <div className="mt-1 flex items-center gap-3 *:empty:hidden">
              {DETAILS.map((column) => (
                <TaskCell key={column} column={column} task={task} lookups={lookups} />
              ))}
            </div>
          </div>
          <ChatButton task={task} actions={actions} />
        </div>
      )}
    />
  );
}
