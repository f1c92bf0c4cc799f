/*
 * Keeps the list of background tasks in one atom per session and draws it as chips. The hook
 * offers the changes to that list, and the bar uses it for stopping tasks while a timer clears out
 * ended ones. Both write through updater functions, so a change that arrives during an awaited
 * stop isn't overwritten by an older list.
 */
import { useAtom, useSetAtom } from 'jotai';
import { useMemo } from 'react';
import { backgroundTasksAtomFamily, type BackgroundTask } from '../../../atoms/sessions/background-tasks.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { changeTasks, withTask } from '../../../lib/sessions/background-task-events.ts';
import { useInterval } from '../../../lib/use-interval.ts';
import { showFailure } from '../../ui/show-failure.ts';
import { withoutExpired } from './task-display.ts';
import { TaskActionMenu } from './TaskActionMenu.tsx';

/** The agents and shells that a session has sent to the background. */
export function useBackgroundTasks({ sessionId }: { sessionId: string }) {
  const [tasks, setTasks] = useAtom(backgroundTasksAtomFamily(sessionId));
  // Memoised so that the operations keep their identity across renders and can stand in the
  // dependencies of effects.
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
        // Shells have a call of their own; every other type is stopped as a background task.
        const stopping =
          type === 'shell' ? api.killShell(sessionId, taskId) : api.stopBackgroundTask(sessionId, taskId);
        const { success, error } = await stopping;
        // The task goes on running, so it stays in the list.
        if (!success) throw new Error(error);
        // Matches on the task id that the stop call used, unlike removeTask, which goes by
        // toolUseId.
        setTasks((known) => known.filter(({ id }) => id !== taskId));
      },
    }),
    [sessionId, setTasks],
  );
  return { tasks, ...operations };
}

/** One chip for each thing that a session does in the background; an ended one lingers for a moment. */
export function ActiveTasksBar({ sessionId }: { sessionId: string }) {
  const { tasks, killTask } = useBackgroundTasks({ sessionId });
  const setTasks = useSetAtom(backgroundTasksAtomFamily(sessionId));
  const hasTasks = tasks.length > 0;
  // Ticks once a second while there are tasks. The updater returns the same array when nothing has
  // expired, so an idle tick changes no state. The hook has to stay above the early return, to be
  // called on every render.
  useInterval(() => setTasks((known) => withoutExpired(known, Date.now())), hasTasks ? 1000 : undefined);
  if (!hasTasks) return null;
  return (
    <div className="my-1.5 flex max-h-28 flex-wrap gap-2 overflow-y-auto">
      {tasks.map((task) => (
        <TaskActionMenu
          key={task.toolUseId}
          task={task}
          onKillTask={(id) => void killTask(id, task.type).catch(showFailure)}
        />
      ))}
    </div>
  );
}
