/*
 * Draws the cells of a task, one per column id, for both the table and the list, along with the
 * button that opens its chat. Lookups turn the ids in a task into statuses and projects; an id
 * that is not found leaves its badge or tag out.
 */
import { IconButton } from '@velto/ui';
import { MessageSquare } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Age, ModelChip, ProjectTag, StatusBadge, TaskMarks } from '../chips/chips.tsx';
import { StatePill, useRunLabel } from '../results/state-pills.tsx';
import type { KanbanTask, TaskActions, TaskLookups } from '../types.ts';
import { subtaskLabel, type ColumnId } from './table-model.ts';

/** The title is the row's keyboard stop; its click reaches the row. */
export function TaskCell({ column, task, lookups }: { column: ColumnId; task: KanbanTask; lookups: TaskLookups }) {
  const status = lookups.statusesById.get(task.statusId);
  const project = lookups.projectsById.get(task.projectId ?? '');
  // Called before the switch because it is a hook and must run for every column alike.
  const runLabel = useRunLabel(task);
  switch (column) {
    case 'title':
      return (
        <>
          <button type="button" className="truncate font-medium">
            {task.title}
          </button>
          <TaskMarks isFlagged={task.isFlagged} hasPendingPrompt={task.hasPendingPrompt} />
        </>
      );
    case 'status':
      return (
        <>
          {status && <StatusBadge status={status} label={runLabel} />}
          {/* What waits is marked beside the title, and the column is narrow. */}
          {task.openRun && !runLabel && task.openRun !== 'waiting' && <StatePill state={task.openRun} />}
        </>
      );
    case 'project':
      return project && <ProjectTag project={project} />;
    case 'model':
      return <ModelChip short model={task.model} />;
    case 'subtasks':
      return <span className="text-muted text-sm tabular-nums">{subtaskLabel(task)}</span>;
    case 'activity':
      return (
        <span className="text-muted text-sm">
          <Age time={task.lastMessageAt} />
        </span>
      );
  }
}

export function ChatButton({ task, actions: { onOpenChat } }: { task: KanbanTask; actions: TaskActions }) {
  const { t } = useTranslation();
  if (!onOpenChat) return null;
  return (
    <IconButton
      data-no-dnd="true"
      icon={<MessageSquare />}
      label={t('kanban.openChat')}
      onClick={(event) => {
        // Without this the click would also reach the row and open the task.
        event.stopPropagation();
        onOpenChat(task.id);
      }}
    />
  );
}
