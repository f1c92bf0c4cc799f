import type { NodeRunState } from '@velto/shared/tasks/triggers';
import type { ReactNode } from 'react';
import type { SessionStatus } from '../entities/statuses/session-status.tsx';

export type SubtaskRunState = NodeRunState;

/** A step that a run has passed over is behind it, too. */
export const isSettled = ({ runState }: { runState: SubtaskRunState }): boolean =>
  runState === 'done' || runState === 'skipped';

/** A built-in column has `labelKey`, a project's own has `name`. */
export interface KanbanColumnMeta {
  id: string;
  labelKey?: string;
  name?: string;
  color?: string;
  dropStatusId?: string;
}

export interface KanbanSubtask {
  id: string;
  /** Absent for a node of the spec that has not run, or needed none. */
  sessionId?: string;
  title: string;
  runState: SubtaskRunState;
  model: string;
  hasPendingPrompt?: boolean;
}

export interface KanbanTask {
  id: string;
  title: string;
  /** Where the tile sits, whatever its status says. */
  column: string;
  statusId: string;
  model: string;
  projectId?: string;
  taskSlug?: string;
  subtasks: KanbanSubtask[];
  /** How many subtasks a run will have made at its end. */
  subtaskTotal?: number;
  isFlagged?: boolean;
  /** How its last run stands, as long as that has not ended. */
  openRun?: string;
  isProcessing?: boolean;
  /** The task, or one of its subtasks, waits for the user. */
  hasPendingPrompt?: boolean;
  createdAt?: number;
  lastMessageAt?: number;
  messageCount?: number;
  costUsd?: number;
}

export interface KanbanProject {
  id: string;
  name: string;
  color: string;
}

export interface TaskLookups {
  statuses: readonly SessionStatus[];
  statusesById: ReadonlyMap<string, SessionStatus>;
  projectsById: ReadonlyMap<string, KanbanProject>;
}

/** A control is drawn only when its action is given. Keep the object stable: tiles are memoised on it. */
export interface TaskActions {
  onTaskClick?: (taskId: string) => void;
  onOpenChat?: (sessionId: string) => void;
  onEditTask?: (taskId: string) => void;
  onChangeStatus?: (taskId: string, statusId: string) => void;
  onToggleSubtasks?: (taskId: string) => void;
  onAddSubtask?: (taskId: string, title: string, model: string, connectionSlug?: string) => void;
  onRunSubtasks?: (taskId: string) => void;
  onCreateTask?: (title: string) => void;
  onMoveTask?: (taskId: string, columnId: string) => void;
  renderMenu?: (task: KanbanTask) => ReactNode;
}

export interface ColumnActions {
  /** An empty status clears it. */
  onSelectDropStatus?: (columnId: string, statusId: string) => void;
  onUpdateColumn?: (columnId: string, patch: { name?: string; color?: string }) => void;
  onRemoveColumn?: (columnId: string) => void;
  onAddColumn?: () => void;
}
