import { useState } from 'react';
import { KanbanBoard } from '../../../components/app-shell/kanban/board/KanbanBoard.tsx';
import { TaskTile } from '../../../components/app-shell/kanban/board/TaskTile.tsx';
import { TaskEditor } from '../../../components/app-shell/kanban/editor/TaskEditor.tsx';
import { KANBAN_COLUMNS } from '../../../components/app-shell/kanban/model/placement.ts';
import { TasksListView } from '../../../components/app-shell/kanban/table/TasksListView.tsx';
import { TasksTable } from '../../../components/app-shell/kanban/table/TasksTable.tsx';
import { TaskDetailsPanel } from '../../../components/app-shell/kanban/TaskDetailsPanel.tsx';
import type { KanbanTask, TaskActions } from '../../../components/app-shell/kanban/types.ts';
import { useToggledIds } from '../../../components/app-shell/kanban/use-toggled-ids.ts';
import { FALLBACK_MODEL_GROUPS } from '../../../lib/providers/model-catalog.ts';
import type { ProjectColorTreatment } from '../../../lib/theme/project-colors.ts';
import { entry } from '../../registry/entry.ts';
import { LIVE_TASK, mockLookups, mockTasks, sampleSubtask, sampleTask, SONNET } from '../../samples/board.ts';
import { PLAYGROUND_WORKSPACE } from '../../samples/workspace.ts';
import { Column } from '../frames.tsx';
import { TaskChatPreview } from './TaskChatPreview.tsx';

const MODELS = { groups: FALLBACK_MODEL_GROUPS, defaultModel: SONNET };
const treatments = { options: ['stripe-tint', 'stripe'] } as const;

function BoardDemo({ view, treatment }: { view: 'board' | 'list' | 'table'; treatment: ProjectColorTreatment }) {
  const [tasks, setTasks] = useState(mockTasks);
  const [expandedTaskIds, toggle] = useToggledIds([LIVE_TASK.id]);
  const [openId, setOpenId] = useState<string>();
  const change = (id: string, patch: (task: KanbanTask) => Partial<KanbanTask>) =>
    setTasks(tasks.map((task) => (task.id === id ? { ...task, ...patch(task) } : task)));
  const actions: TaskActions = {
    onTaskClick: setOpenId,
    onToggleSubtasks: toggle,
    onCreateTask: (title) =>
      setTasks([sampleTask(crypto.randomUUID(), title, 'todo', SONNET, { createdAt: Date.now() }), ...tasks]),
    onMoveTask: (id, column) => change(id, () => ({ column })),
    onChangeStatus: (id, statusId) => change(id, () => ({ statusId })),
    onAddSubtask: (id, title, model) =>
      change(id, ({ subtasks }) => ({
        subtasks: [...subtasks, sampleSubtask(crypto.randomUUID(), title, 'pending', model)],
      })),
    onRunSubtasks: (id) =>
      change(id, ({ subtasks }) => ({
        subtasks: subtasks.map((row) => (row.runState === 'pending' ? { ...row, runState: 'running' } : row)),
      })),
  };
  const shown = { tasks, actions, lookups: mockLookups };
  return (
    <div className="flex h-full w-full flex-col">
      {view === 'board' && (
        <KanbanBoard {...shown} {...{ treatment, expandedTaskIds }} columns={KANBAN_COLUMNS} models={MODELS} />
      )}
      {view === 'list' && <TasksListView {...shown} />}
      {view === 'table' && <TasksTable {...shown} />}
      <TaskDetailsPanel {...shown} task={tasks.find(({ id }) => id === openId)} onClose={() => setOpenId(undefined)} />
    </div>
  );
}

export const entries = [
  entry(BoardDemo, {
    id: 'kanban-board',
    name: 'Board',
    category: 'Kanban',
    layout: 'full',
    description: 'Tiles can be made, dragged, given subtasks and run.',
    controls: { view: { options: ['board', 'list', 'table'] }, treatment: treatments },
    variants: { List: { view: 'list' }, Table: { view: 'table' } },
  }),
  entry(TaskTile, {
    id: 'kanban-task-tile',
    name: 'Task tile',
    category: 'Kanban',
    wrapper: Column,
    description: 'One task with its project, status, model and subtasks.',
    controls: { expanded: true, treatment: treatments },
    sample: { task: LIVE_TASK, lookups: mockLookups },
    variants: Object.fromEntries(mockTasks.map((task) => [task.title, { task }])),
  }),
  entry(TaskChatPreview, {
    id: 'kanban-task-window',
    name: 'Task window',
    category: 'Kanban',
    layout: 'full',
    description: 'An orchestrator that hands out subtasks.',
    sample: { task: LIVE_TASK },
  }),
  entry(TaskEditor, {
    id: 'task-editor',
    name: 'Task editor',
    category: 'Kanban',
    layout: 'full',
    description: 'A goal, settings, and subtasks that are generated or written by hand.',
    sample: { workspaceId: PLAYGROUND_WORKSPACE.id, target: { mode: 'create' } },
    events: { onClose: 'log' },
  }),
];
