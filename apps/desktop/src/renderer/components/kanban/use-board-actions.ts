/*
 * Builds the handlers that the board's tiles call, memoised so that the object stays the same
 * between renders. They read sessions, statuses and the project filter from the jotai store at the
 * moment of the click, so a change in a session makes no new object. Running subtasks takes one of
 * two paths: a task with a spec goes through the task API, which looks at the last run first, and
 * one without has its added subtasks started by message. The other handlers write to the store,
 * navigate, or call the desktop API and the app shell.
 */
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { hasEnded } from '@velto/shared/tasks/run-log';
import { useStore } from 'jotai';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { kanbanEditorTargetAtom, kanbanProjectFilterAtom } from '../../atoms/board.ts';
import { statusesAtom } from '../../atoms/entities/workspace-entities.ts';
import { sessionMetaMapAtom, updateSessionMetaAtom, type SessionMeta } from '../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import { getSessionTitle } from '../../lib/sessions/session-title.ts';
import { holdUnsaved } from '../ui/hold-unsaved.tsx';
import { failWith, showFailure } from '../ui/show-failure.ts';
import { childrenOf, runStateOf } from './model/assemble-tasks.ts';
import { quickAddNodeId } from './model/subtask-rows.ts';
import type { KanbanColumnMeta, TaskActions } from './types.ts';

function useRunAction(openTask: (taskId: string) => void): (taskId: string) => void {
  const { t } = useTranslation();
  const store = useStore();
  const { activeWorkspaceId, onSendMessage } = useAppShellContext();
  return useMemo(() => {
    const isPending = (child: SessionMeta) => runStateOf(child, store.get(statusesAtom)) === 'pending';
    // A run drives its own children; a message from here would run them twice.
    const listAdded = (taskId: string) =>
      childrenOf(store.get(sessionMetaMapAtom), taskId).filter(
        (child) => child.name?.trim() && !child.taskRunId && isPending(child),
      );
    // The trimmed name is itself the message that starts the subtask, which is why listAdded drops
    // children whose name is blank.
    const send = ({ id, name = '' }: SessionMeta) => {
      // A second click can come before the first one has sent it.
      if (store.get(sessionMetaMapAtom).get(id)?.isProcessing) return;
      onSendMessage(id, name.trim()).catch(showFailure);
      // Set at once rather than when the session reports back, because the guard above reads this
      // flag to stop a second click.
      store.set(updateSessionMetaAtom, { sessionId: id, changes: { isProcessing: true } });
    };
    const run = async (slug: string, taskId: string) => {
      // Listed before the first await, so a subtask added while the answers are on their way is
      // left for the next click.
      const added = listAdded(taskId);
      // No session tells that a run waits at a gate, or was cut off: begun anew, what it has done would be done twice.
      const { runId, runStatus } = await desktopApi().getTaskResults(activeWorkspaceId, slug);
      // A run that is still open is shown instead of started again.
      if (runId && !hasEnded(runStatus)) return openTask(taskId);
      // A new run of a completed task would do its steps again, when all that is left was added on the tile.
      const isDone = runStatus === 'completed' && added.length > 0;
      const { spec } = isDone ? await desktopApi().getTask(activeWorkspaceId, slug) : {};
      const steps = spec?.nodes.map(({ id }) => id);
      // With X and Y added and X's node already in the spec, this leaves Y, and Y alone gets a
      // message. With both in the spec, or no spec read, nothing is left and a new run starts.
      const left = steps ? added.filter(({ id }) => !steps.includes(quickAddNodeId(id))) : [];
      if (left.length > 0) left.forEach(send);
      else await desktopApi().runTask(activeWorkspaceId, { slug, orchestratorSessionId: taskId });
    };
    return (taskId) => {
      const slug = store.get(sessionMetaMapAtom).get(taskId)?.taskSlug;
      if (slug) void run(slug, taskId).catch(failWith(t('tasks.toastRunFailed')));
      else listAdded(taskId).forEach(send);
    };
  }, [store, activeWorkspaceId, onSendMessage, openTask, t]);
}

/**
 * Both arguments are dependencies of the memo, here or in the run action, so callers must pass
 * stable ones or every tile is drawn again.
 */
export function useBoardActions(columns: readonly KanbanColumnMeta[], openTask: (taskId: string) => void): TaskActions {
  const store = useStore();
  const { activeWorkspaceId, onCreateSession, onSessionStatusChange } = useAppShellContext();
  const onRunSubtasks = useRunAction(openTask);
  return useMemo(() => {
    const metaOf = (id: string) => store.get(sessionMetaMapAtom).get(id);
    // The typed name is kept apart from the other options, so that a failed creation can hand it
    // to holdUnsaved together with a function that tries again under whatever name it is given.
    const create = ({ name: typed, ...options }: CreateSessionOptions & { name: string }) => {
      const make = (name: string) => onCreateSession(activeWorkspaceId, { ...options, name, skipWarmUp: true });
      make(typed).catch((error) => holdUnsaved(typed, make, error));
    };
    return {
      onRunSubtasks,
      onChangeStatus: onSessionStatusChange,
      onOpenChat: (sessionId) => navigate(routes.view.allSessions(sessionId)),
      onEditTask: (sessionId) => {
        const meta = metaOf(sessionId);
        const initialTitle = getSessionTitle(meta ?? {}, '');
        store.set(kanbanEditorTargetAtom, { mode: 'edit', sessionId, taskSlug: meta?.taskSlug, initialTitle });
      },
      // Outside the chosen projects the new tile would vanish at once.
      onCreateTask: (name) => create({ name, projectId: store.get(kanbanProjectFilterAtom)[0] }),
      onAddSubtask: (parentSessionId, name, model, llmConnection) => {
        // A subtask takes its folder, project, sources and permission mode from its parent as they
        // are now; if the parent is not in the map, these stay undefined.
        const { workingDirectory, projectId, enabledSourceSlugs, permissionMode } = metaOf(parentSessionId) ?? {};
        create({
          name,
          parentSessionId,
          model,
          llmConnection,
          workingDirectory,
          projectId,
          enabledSourceSlugs,
          permissionMode,
        });
      },
      onMoveTask: (taskId, column) => {
        desktopApi().sessionCommand(taskId, { type: 'setKanbanColumn', column }).catch(showFailure);
        const dropStatusId = columns.find(({ id }) => id === column)?.dropStatusId;
        // The status is looked up among the existing ones, so a column with no drop status, or one
        // whose status is gone, moves the tile and leaves its status alone.
        const status = store.get(statusesAtom).find(({ id }) => id === dropStatusId);
        if (status) onSessionStatusChange(taskId, status.id);
      },
    };
  }, [store, columns, activeWorkspaceId, onCreateSession, onSessionStatusChange, onRunSubtasks]);
}
