/*
 * Switches the task screen between the editor and the task views, depending on whether
 * `kanbanEditorTargetAtom` holds a target. The container gets the lookups and tasks; `TaskViews`
 * narrows the tasks by project and search, and passes the same rows, lookups and actions to the
 * board, list or table. A clicked task opens in the details panel. Setting a target opens the
 * editor, and setting it to null leads back.
 */
import { useAtom, useAtomValue, useSetAtom, useStore } from 'jotai';
import { Plus } from 'lucide-react';
import { lazy, Suspense, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useProjectColorTreatment } from '../../atoms/appearance.ts';
import {
  boardViewAtom,
  kanbanEditorTargetAtom,
  kanbanProjectFilterAtom,
  type TaskEditorTarget,
} from '../../atoms/board.ts';
import { projectsAtom } from '../../atoms/entities/workspace-entities.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useModelChoices } from '../../hooks/use-model-choices.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import { openNewTask } from '../../lib/sessions/display/task-sessions.ts';
import { useToggledIds } from '../../lib/toggled.ts';
import { useRenaming } from '../chat/session-menu/use-renaming.tsx';
import { BoardListToggle } from '../panel/BoardListToggle.tsx';
import { PanelHeader } from '../panel/PanelHeader.tsx';
import { Button } from '../ui/button.tsx';
import { LoadingIndicator } from '../ui/display/loading-indicator.tsx';
import { KanbanBoard } from './board/KanbanBoard.tsx';
import { TaskMenu } from './board/TaskMenu.tsx';
import { BoardToolbar } from './BoardToolbar.tsx';
import { RunOverview } from './results/ResultsPanel.tsx';
import { TasksListView } from './table/TasksListView.tsx';
import { TasksTable } from './table/TasksTable.tsx';
import { TaskDetailsPanel } from './TaskDetailsPanel.tsx';
import type { KanbanColumnMeta, KanbanTask, TaskActions, TaskLookups } from './types.ts';
import { useBoardActions } from './use-board-actions.ts';
import { useBoardColumns } from './use-board-columns.ts';
import { useBoardTasks, useTaskLookups } from './use-board-tasks.ts';

/**
 * `lazy` expects a module with a default export, so the named one is wrapped. The editor's code is
 * loaded when it is first rendered, and the `Suspense` in `EditorPane` covers the wait.
 */
const TaskEditor = lazy(async () => ({ default: (await import('./editor/TaskEditor.tsx')).TaskEditor }));

/** Adds what only this screen remembers to the actions that reach the server. */
function useInteractions(columns: readonly KanbanColumnMeta[]) {
  const [openTaskId, setOpenTaskId] = useState<string>();
  const serverActions = useBoardActions(columns, setOpenTaskId);
  const [expandedTaskIds, toggle] = useToggledIds();
  const [renameDialog, rename] = useRenaming();
  // The entries after the spread win over server actions of the same name. The memo keeps one
  // object while its inputs stay the same, so views are not handed new actions at every render.
  const actions = useMemo<TaskActions>(
    () => ({
      ...serverActions,
      onTaskClick: setOpenTaskId,
      onToggleSubtasks: toggle,
      renderMenu: (task) => <TaskMenu task={task} columns={columns} actions={serverActions} onRename={rename} />,
    }),
    [serverActions, columns, toggle, rename],
  );
  // The caller has to render `renameDialog`, or a rename chosen in a task's menu has nowhere to
  // appear.
  return { actions, expandedTaskIds, openTaskId, closeTask: () => setOpenTaskId(undefined), renameDialog };
}

/**
 * A task passes if its project is chosen, or none is, and its own title or that of a subtask
 * contains the search text. Case and outer spaces of the search do not count: ` Fix ` finds
 * `Bugfix`. An empty search is contained in every title. A hit in a subtask keeps the whole task,
 * with all its subtasks.
 */
function matches({ title, subtasks, projectId = '' }: KanbanTask, projectIds: string[], search: string): boolean {
  if (projectIds.length > 0 && !projectIds.includes(projectId)) return false;
  return [{ title }, ...subtasks].some((row) => row.title.toLowerCase().includes(search.trim().toLowerCase()));
}

function TaskViews({ tasks: all, lookups }: { tasks: KanbanTask[]; lookups: TaskLookups }) {
  const { t } = useTranslation();
  const { activeWorkspaceId: workspaceId } = useAppShellContext();
  const setTarget = useSetAtom(kanbanEditorTargetAtom);
  const [view, setView] = useAtom(boardViewAtom);
  const [projectIds, setProjectIds] = useAtom(kanbanProjectFilterAtom);
  const [search, setSearch] = useState('');
  // Only a filter on exactly one project gives a project here; with none or several, the columns
  // are asked for without a project's config.
  const project = useAtomValue(projectsAtom).find(
    ({ config }) => projectIds.length === 1 && config.id === projectIds[0],
  );
  const { columns, columnActions } = useBoardColumns(workspaceId, project?.config);
  const { actions, expandedTaskIds, openTaskId, closeTask, renameDialog } = useInteractions(columns);
  const look = { treatment: useProjectColorTreatment(), models: useModelChoices(), expandedTaskIds };
  const tasks = useMemo(() => all.filter((task) => matches(task, projectIds, search)), [all, projectIds, search]);
  const shown = { tasks, lookups, actions };
  // Looked up by id in `all` rather than in `tasks`: the panel shows the task's current data,
  // stays open when the search or filter hides its card, and goes once the task itself is gone.
  const openTask = all.find(({ id }) => id === openTaskId);
  const filter = { projects: [...lookups.projectsById.values()], value: projectIds, onChange: setProjectIds };
  // The new task starts in the first project of the filter; without a filter `projectIds[0]` is
  // undefined and none is preset.
  const newTask = (
    <Button size="sm" onClick={() => setTarget({ mode: 'create', initialProjectId: projectIds[0] })}>
      <Plus />
      <span>{t('tasks.plan')}</span>
    </Button>
  );
  // The `key` on `RunOverview` mounts it anew for another task, so that no state of one run
  // carries over to the next.
  return (
    <div className="flex h-full min-h-0 flex-col">
      <PanelHeader
        title={t('sidebar.tasks')}
        actions={
          <>
            <BoardListToggle value="board" />
            {newTask}
          </>
        }
      />
      <BoardToolbar filter={filter} search={search} onSearch={setSearch} view={view} onView={setView} />
      {view === 'board' && <KanbanBoard {...shown} {...look} columns={columns} columnActions={columnActions} />}
      {view === 'list' &&
        (tasks.length > 0 ? (
          <TasksListView {...shown} />
        ) : (
          <p className="text-faint p-8 text-center">{t('common.noResults')}</p>
        ))}
      {view === 'table' && <TasksTable {...shown} />}
      <TaskDetailsPanel task={openTask} lookups={lookups} actions={actions} onClose={closeTask}>
        {openTask?.taskSlug && (
          <RunOverview
            key={openTask.id}
            workspaceId={workspaceId}
            slug={openTask.taskSlug}
            sessionId={openTask.id}
            onOpenSession={actions.onOpenChat}
          />
        )}
      </TaskDetailsPanel>
      {renameDialog}
    </div>
  );
}

function EditorPane({ workspaceId, target }: { workspaceId: string; target: TaskEditorTarget }) {
  // The store itself is needed, not just a setter, because `openNewTask` takes it as an argument.
  const store = useStore();
  return (
    <Suspense fallback={<LoadingIndicator className="h-full" />}>
      <TaskEditor
        workspaceId={workspaceId}
        target={target}
        onClose={() => store.set(kanbanEditorTargetAtom, null)}
        onOpenSession={(sessionId) => navigate(routes.view.allSessions(sessionId))}
        onCreated={(task) => void openNewTask(store, task)}
      />
    </Suspense>
  );
}

export function KanbanBoardContainer() {
  const { activeWorkspaceId } = useAppShellContext();
  const target = useAtomValue(kanbanEditorTargetAtom);
  const lookups = useTaskLookups();
  // Called above the switch, so the tasks stay in use while the editor is open. `TaskViews`
  // unmounts then, which drops its search text and open task; the view and the project filter live
  // in atoms and survive.
  const tasks = useBoardTasks(activeWorkspaceId, lookups, target !== null);
  return target ? (
    <EditorPane workspaceId={activeWorkspaceId} target={target} />
  ) : (
    <TaskViews tasks={tasks} lookups={lookups} />
  );
}
