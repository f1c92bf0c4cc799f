/*
 * Builds the actions that the board's tiles call: running, creating, editing and moving tasks. The
 * callbacks read sessions, statuses and filters from the jotai store at the moment of the call, so
 * the actions needn't be rebuilt whenever a session changes. Changes go out through the app
 * shell's callbacks or the desktop API, and failures are caught here because the callers don't
 * wait for a result.
 */
import type { CreateSessionOptions } from '@velto/shared/protocol/sessions';
import { hasEnded } from '@velto/shared/tasks/run-log';
import { useStore } from 'jotai';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { kanbanEditorTargetAtom, kanbanProjectFilterAtom } from '../../../atoms/board.ts';
import { sessionMetaMapAtom, updateSessionMetaAtom } from '../../../atoms/sessions/sessions.ts';
import { statusesAtom } from '../../../atoms/entities/workspace-entities.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';
import { holdUnsaved } from '../../window/hold-unsaved.ts';
import { failWith, showFailure } from '../../window/show-failure.ts';
import { childrenOf, runStateOf } from './model/assemble-tasks.ts';
import type { KanbanColumnMeta, TaskActions } from './types.ts';

/**
 * Runs a task in one of two ways. A task with a slug is run as a whole through the API; without
 * one, each pending child is sent its own name as a message.
 */
function useRunAction(openTask: (taskId: string) => void): (taskId: string) => void {
  const { t } = useTranslation();
  const store = useStore();
  const { activeWorkspaceId, onSendMessage } = useAppShellContext();
  return useMemo(() => {
    const run = async (slug: string, taskId: string) => {
      // No session tells that a run waits at a gate, or was cut off: begun anew, what it has done would be done twice.
      const { runId, runStatus } = await desktopApi().getTaskResults(activeWorkspaceId, slug);
      // A run that exists and hasn't ended is opened for the user to look at. Only with no run
      // yet, or an ended one, is a new run started.
      if (runId && !hasEnded(runStatus)) openTask(taskId);
      else await desktopApi().runTask(activeWorkspaceId, { slug, orchestratorSessionId: taskId });
    };
    return (taskId) => {
      const metas = store.get(sessionMetaMapAtom);
      const slug = metas.get(taskId)?.taskSlug;
      // The return matters: the children of a task with a slug must not get messages as well.
      if (slug) return void run(slug, taskId).catch(failWith(t('tasks.toastRunFailed')));
      for (const child of childrenOf(metas, taskId)) {
        const prompt = child.name?.trim();
        // A run drives its own children; a message from here would run them twice.
        if (!prompt || child.taskRunId || runStateOf(child, store.get(statusesAtom)) !== 'pending') continue;
        // Sends aren't awaited, so the children start side by side and one failure doesn't hold up
        // the rest.
        onSendMessage(child.id, prompt).catch(showFailure);
        // Marks the child as processing right away, without waiting for the send to settle.
        store.set(updateSessionMetaAtom, { sessionId: child.id, changes: { isProcessing: true } });
      }
    };
  }, [store, activeWorkspaceId, onSendMessage, openTask, t]);
}

export function useBoardActions(columns: readonly KanbanColumnMeta[], openTask: (taskId: string) => void): TaskActions {
  const store = useStore();
  const { activeWorkspaceId, onCreateSession, onSessionStatusChange } = useAppShellContext();
  const onRunSubtasks = useRunAction(openTask);
  return useMemo(() => {
    const metaOf = (id: string) => store.get(sessionMetaMapAtom).get(id);
    const create = ({ name: typed, ...options }: CreateSessionOptions & { name: string }) => {
      // Only the name is left open and all other options stay bound, so the same creation can be
      // called again with the name as its one argument.
      const make = (name: string) => onCreateSession(activeWorkspaceId, { ...options, name, skipWarmUp: true });
      make(typed).catch((error) => holdUnsaved(typed, make, error));
    };
    return {
      onRunSubtasks,
      onChangeStatus: onSessionStatusChange,
      onOpenChat: (sessionId) => navigate(routes.view.allSessions(sessionId)),
      onEditTask: (sessionId) => {
        // A session that isn't in the map still opens the editor, with no task slug and an empty
        // fallback title.
        const meta = metaOf(sessionId);
        const initialTitle = getSessionTitle(meta ?? {}, '');
        store.set(kanbanEditorTargetAtom, { mode: 'edit', sessionId, taskSlug: meta?.taskSlug, initialTitle });
      },
      // Outside the chosen projects the new tile would vanish at once.
      onCreateTask: (name) => create({ name, projectId: store.get(kanbanProjectFilterAtom)[0] }),
      onAddSubtask: (parentSessionId, name, model, llmConnection) => {
        // A subtask takes its folder, project, sources and permission mode from the parent as they
        // are now. Model and connection come from the caller instead. If the parent isn't found,
        // the four are undefined.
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
      // Moving does up to two things: it stores the column on the session, and changes the status
      // if the column names one for drops.
      onMoveTask: (taskId, column) => {
        desktopApi().sessionCommand(taskId, { type: 'setKanbanColumn', column }).catch(showFailure);
        const dropStatusId = columns.find(({ id }) => id === column)?.dropStatusId;
        // Looked up among the present statuses, so a column without a drop status, or with one
        // that no longer exists, leaves the status alone.
        const status = store.get(statusesAtom).find(({ id }) => id === dropStatusId);
        if (status) onSessionStatusChange(taskId, status.id);
      },
    };
  }, [store, columns, activeWorkspaceId, onCreateSession, onSessionStatusChange, onRunSubtasks]);
}
