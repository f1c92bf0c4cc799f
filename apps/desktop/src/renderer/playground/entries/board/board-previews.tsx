/*
 * Puts the kanban components on sample tasks that react to clicks. `useSimulatedTasks` holds the
 * tasks and the expanded ids and offers the actions that change them; the two previews hand these
 * to the real components. The view, the color treatment and the tile's expansion come in as props,
 * and their changes go out through callbacks, so the playground's controls stay in step. No action
 * leaves local state.
 */
import { LayoutGrid, List, Table } from 'lucide-react';
import { useState } from 'react';
import { KanbanBoard } from '../../../components/kanban/board/KanbanBoard.tsx';
import { TaskTile } from '../../../components/kanban/board/TaskTile.tsx';
import { KANBAN_COLUMNS, statusToColumn } from '../../../components/kanban/model/placement.ts';
import { TasksListView } from '../../../components/kanban/table/TasksListView.tsx';
import { TasksTable } from '../../../components/kanban/table/TasksTable.tsx';
import type { KanbanTask, TaskActions } from '../../../components/kanban/types.ts';
import { Dialog, DialogContent, DialogTitle } from '../../../components/ui/dialog.tsx';
import type { ProjectColorTreatment } from '../../../lib/theme/project-colors.ts';
import { toggled } from '../../../lib/toggled.ts';
import {
  LIVE_TASK,
  mockLookups,
  mockTasks,
  sampleSubtask,
  sampleTask,
  SONNET,
  SUBTASK_MODEL_GROUPS,
} from '../../samples/board.ts';
import { Segments } from '../Segments.tsx';
import { findWindowProps } from './task-windows.ts';
import { TaskChatPreview } from './TaskChatPreview.tsx';

const MODELS = { groups: SUBTASK_MODEL_GROUPS, defaultModel: SONNET };
/**
 * The keys serve twice: as the values of the segments and, through `keyof typeof`, as the type of
 * `view`. A new view needs a key here and a branch in `KanbanViewPreview`.
 */
const VIEWS = {
  list: (
    <>
      <List />
      List
    </>
  ),
  board: (
    <>
      <LayoutGrid />
      Board
    </>
  ),
  table: (
    <>
      <Table />
      Table
    </>
  ),
};

/** Tasks that change as the server would change them, only that nothing ever finishes. */
function useSimulatedTasks(initial: KanbanTask[], initiallyExpanded: string[]) {
  // `initial` counts only on the first render, so a caller may pass a new array each time without
  // resetting anything.
  const [tasks, setTasks] = useState(initial);
  const [expanded, setExpanded] = useState(initiallyExpanded);
  // Works on the latest list, not on the one this render saw, so changes made in a row add up. An
  // unknown id changes nothing.
  const change = (id: string, patch: (task: KanbanTask) => Partial<KanbanTask>) =>
    setTasks((all) => all.map((task) => (task.id === id ? { ...task, ...patch(task) } : task)));
  const subtaskActions: TaskActions = {
    onToggleSubtasks: (id) => setExpanded(toggled(expanded, id)),
    // The time in the id tells apart subtasks added to one task. The parent is expanded as well,
    // or the new row would stay hidden.
    onAddSubtask(id, title, model) {
      const subtask = sampleSubtask(`${id}-new-${Date.now()}`, title, 'pending', model);
      change(id, ({ subtasks }) => ({ subtasks: [...subtasks, subtask] }));
      setExpanded([...expanded, id]);
    },
    // Only pending rows start; rows in any other state are left as they are.
    onRunSubtasks: (id) =>
      change(id, ({ subtasks }) => ({
        subtasks: subtasks.map((row) => (row.runState === 'pending' ? { ...row, runState: 'running' } : row)),
      })),
  };
  // Moving a task sets its status too, using the column's id as the status id. Changing the status
  // leaves the column alone, so a badge can differ from the column its tile sits in.
  const taskActions: TaskActions = {
    onCreateTask: (title) => setTasks([...tasks, sampleTask(`task-new-${Date.now()}`, title, 'todo', SONNET)]),
    onMoveTask: (id, column) => change(id, () => ({ column, statusId: column })),
    onChangeStatus: (id, statusId) => change(id, () => ({ statusId })),
  };
  return { tasks, expandedTaskIds: new Set(expanded), subtaskActions, taskActions };
}

interface KanbanViewProps {
  view: keyof typeof VIEWS;
  treatment: ProjectColorTreatment;
  onViewChange: (view: keyof typeof VIEWS) => void;
}

/**
 * A click on a task and the opening of a chat both just store an id. The dialog shows as long as
 * `findWindowProps` finds something for that id among the current tasks, and closing it clears the
 * id.
 */
export function KanbanViewPreview({ view, treatment, onViewChange }: KanbanViewProps) {
  const { tasks, expandedTaskIds, subtaskActions, taskActions } = useSimulatedTasks(mockTasks, [LIVE_TASK.id]);
  const [openId, setOpenId] = useState<string>();
  const actions = { ...subtaskActions, ...taskActions, onTaskClick: setOpenId, onOpenChat: setOpenId };
  const shown = { tasks, actions, lookups: mockLookups };
  const windowProps = findWindowProps(tasks, openId);
  return (
    <div className="flex size-full flex-col">
      <header className="border-line flex items-center justify-between border-b px-4 py-2">
        <h3 className="font-semibold">All Tasks</h3>
        <Segments labels={VIEWS} value={view} onChange={onViewChange} />
      </header>
      {view === 'board' && (
        <KanbanBoard {...shown} {...{ treatment, expandedTaskIds }} columns={KANBAN_COLUMNS} models={MODELS} />
      )}
      {view === 'list' && <TasksListView {...shown} />}
      {view === 'table' && <TasksTable {...shown} />}
      {windowProps && (
        <Dialog open onOpenChange={() => setOpenId(undefined)}>
          <DialogContent className="flex h-[88vh] w-[90vw] max-w-2xl flex-col gap-0 p-0">
            <DialogTitle className="text-muted px-3 py-4 text-sm font-normal">Session window</DialogTitle>
            <TaskChatPreview {...windowProps} />
          </DialogContent>
        </Dialog>
      )}
    </div>
  );
}

interface TileProps extends Pick<KanbanTask, 'statusId' | 'model'> {
  subtasksExpanded: boolean;
  treatment: ProjectColorTreatment;
  onExpandedChange: (isExpanded: boolean) => void;
}

/**
 * The expansion belongs to the caller here, so the hook's own list of expanded ids starts empty
 * and is not read.
 */
export function TaskTilePreview({ statusId, model, subtasksExpanded, treatment, onExpandedChange }: TileProps) {
  const { tasks, subtaskActions } = useSimulatedTasks([{ ...LIVE_TASK, id: 'anatomy', isProcessing: false }], []);
  // The order matters: the hook's actions are spread first so that the two below replace theirs.
  // Adding still goes through the hook, which holds the subtasks, and then asks the caller to
  // expand the tile.
  const actions: TaskActions = {
    ...subtaskActions,
    onToggleSubtasks: () => onExpandedChange(!subtasksExpanded),
    onAddSubtask(...subtask) {
      subtaskActions.onAddSubtask?.(...subtask);
      onExpandedChange(true);
    },
  };
  // Subtasks come from the simulated task, while status and model are laid over it from the props,
  // so the controls take effect at once. The column is derived from the status to keep the two
  // consistent.
  const task = { ...tasks[0]!, statusId, model, column: statusToColumn(statusId) };
  return (
    <div className="w-85">
      <TaskTile {...{ task, treatment, actions }} lookups={mockLookups} expanded={subtasksExpanded} models={MODELS} />
    </div>
  );
}
