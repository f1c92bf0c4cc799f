import { useSetAtom } from 'jotai';
import { backgroundTasksAtomFamily } from '../../../atoms/sessions/background-tasks.ts';
import { useBackgroundTasks } from '../../../hooks/use-background-tasks.ts';
import { useInterval } from '../../../lib/use-interval.ts';
import { showFailure } from '../../ui/show-failure.ts';
import { withoutExpired } from './task-display.ts';
import { TaskActionMenu } from './TaskActionMenu.tsx';

/** One chip for each thing that a session does in the background; an ended one lingers for a moment. */
export function ActiveTasksBar({ sessionId }: { sessionId: string }) {
  const { tasks, killTask } = useBackgroundTasks({ sessionId });
  const setTasks = useSetAtom(backgroundTasksAtomFamily(sessionId));
  const hasTasks = tasks.length > 0;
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
