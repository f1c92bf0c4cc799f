/*
 * Gives a component the background tasks of one session along with the operations that change
 * them. The list lives in an atom per session, so every user of the same session sees the same
 * tasks.
 */
import { useAtom } from 'jotai';
import { useMemo } from 'react';
import { backgroundTasksAtomFamily, type BackgroundTask } from '../atoms/sessions/background-tasks.ts';
import { desktopApi } from '../lib/desktop-api.ts';
import { changeTasks, withTask } from '../lib/sessions/background-task-events.ts';

/** The agents and shells that a session has sent to the background. */
export function useBackgroundTasks({ sessionId }: { sessionId: string }) {
  const [tasks, setTasks] = useAtom(backgroundTasksAtomFamily(sessionId));
  // Each operation updates from the latest list instead of a captured one, so the memo needn't
  // depend on the tasks.
  const operations = useMemo(
    () => ({
      addTask: (task: Omit<BackgroundTask, 'elapsedSeconds'>) => setTasks((known) => withTask(known, task)),
      updateTaskProgress(toolUseId: string, elapsedSeconds: number) {
        const matches = (task: BackgroundTask) => task.toolUseId === toolUseId;
        setTasks((known) => changeTasks(known, matches, () => ({ elapsedSeconds })));
      },
      removeTask: (toolUseId: string) => setTasks((known) => known.filter((task) => task.toolUseId !== toolUseId)),
      async killTask(taskId: string, type: BackgroundTask['type']) {
        const api = desktopApi();
        const stopping =
          type === 'shell' ? api.killShell(sessionId, taskId) : api.stopBackgroundTask(sessionId, taskId);
        // A rejected call leaves the list alone too. Tasks may come or go during the wait, hence
        // the filter on the list as it is afterwards.
        const { success, error } = await stopping;
        // It goes on running, so it stays in the list.
        if (!success) throw new Error(error);
        setTasks((known) => known.filter(({ id }) => id !== taskId));
      },
    }),
    [sessionId, setTasks],
  );
  return { tasks, ...operations };
}
