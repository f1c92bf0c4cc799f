import type { Message } from '@velto/core/index';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import type { createStore } from 'jotai';
import { backgroundTasksAtomFamily, type BackgroundTask } from '../../atoms/sessions/background-tasks.ts';

type Tasks = readonly BackgroundTask[];

const MAX_AGENT_TYPES = 24;
/** A call that goes to the background answers at once, with the id of its task; only a later result is its end. */
const BACKGROUNDING_ANSWER = /(?:agentId|shell_id):\s*[\w-]+|"backgroundTaskId":\s*"[\w-]+"/;

/** The same list when nothing matches, so that nobody is woken. */
export function changeTasks(
  tasks: Tasks,
  matches: (task: BackgroundTask) => boolean,
  change: (task: BackgroundTask) => Partial<BackgroundTask>,
): Tasks {
  return tasks.some(matches) ? tasks.map((task) => (matches(task) ? { ...task, ...change(task) } : task)) : tasks;
}

export function withTask(tasks: Tasks, task: Omit<BackgroundTask, 'elapsedSeconds'>): Tasks {
  const isKnown = ({ toolUseId }: BackgroundTask) => toolUseId === task.toolUseId;
  if (tasks.some(isKnown)) return changeTasks(tasks, isKnown, () => ({ toldAt: task.startTime }));
  return [...tasks, { ...task, toldAt: task.startTime, elapsedSeconds: 0 }];
}

function countAgent({ agentsCompleted = 0, agentTypesCompleted = [] }: BackgroundTask, agentType?: string) {
  const types = agentType ? [...agentTypesCompleted, agentType] : agentTypesCompleted;
  return { agentsCompleted: agentsCompleted + 1, agentTypesCompleted: types.slice(0, MAX_AGENT_TYPES) };
}

function takeResult(tasks: Tasks, toolUseId: string, result: unknown): Tasks {
  const rest = tasks.filter((task) => task.toolUseId !== toolUseId);
  if (rest.length === tasks.length) return tasks;
  return BACKGROUNDING_ANSWER.test(typeof result === 'string' ? result : JSON.stringify(result)) ? tasks : rest;
}

function reduceBackgroundTasks(tasks: Tasks, event: SessionEvent, now: number): Tasks {
  const started = { startTime: now, status: 'running' } as const;
  const where = <Field extends keyof BackgroundTask>(field: Field, value: BackgroundTask[Field]) => ({
    change: (change: (task: BackgroundTask) => Partial<BackgroundTask>) =>
      changeTasks(tasks, (task) => task[field] === value, change),
  });
  switch (event.type) {
    case 'task_backgrounded': {
      const { taskId: id, toolUseId, intent, kind, workflowId } = event;
      const workflow = kind === 'workflow' && { type: kind, workflowId, agentsCompleted: 0, agentTypesCompleted: [] };
      return withTask(tasks, { id, toolUseId, intent, type: 'agent', ...started, ...workflow });
    }
    case 'shell_backgrounded': {
      const { shellId: id, toolUseId, intent } = event;
      return withTask(tasks, { id, toolUseId, intent, type: 'shell', ...started });
    }
    case 'workflow_agent_completed':
      return where('workflowId', event.workflowId).change((task) => countAgent(task, event.agentType));
    case 'task_progress':
      return where('toolUseId', event.toolUseId).change(() => ({ elapsedSeconds: event.elapsedSeconds }));
    case 'task_completed':
      return where('id', event.taskId).change((task) => ({
        status: event.status ?? 'completed',
        completedAt: now,
        outputFile: event.outputFile ?? task.outputFile,
        summary: event.summary ?? task.summary,
      }));
    case 'shell_killed':
      return where('id', event.shellId).change(() => ({ status: 'stopped', completedAt: now }));
    case 'tool_result':
      return takeResult(tasks, event.toolUseId, event.result);
    // Tasks live on after an error or a stop, and the engine announces each real end.
    case 'complete':
      if (event.backgroundTasksAlive) return tasks;
      return where('status', 'running').change(() => ({ status: 'orphaned', completedAt: now }));
    default:
      return tasks;
  }
}

/**
 * After events were lost: a task whose stored call has ended would otherwise seem to run for ever. The call of a shell
 * ends with its turn, so what the server has named since it was asked goes on all the same.
 */
export function settleByMessages(tasks: Tasks, messages: readonly Message[], askedAt: number): Tasks {
  const statusOf = (task: BackgroundTask) => messages.find(({ toolUseId }) => toolUseId === task.toolUseId)?.toolStatus;
  const isTold = ({ toldAt = 0 }: BackgroundTask) => toldAt >= askedAt;
  return changeTasks(
    tasks,
    (task) =>
      task.status === 'running' && !isTold(task) && statusOf(task) !== 'backgrounded' && statusOf(task) !== 'executing',
    (task) => ({ status: statusOf(task) === 'error' ? 'failed' : 'orphaned', completedAt: Date.now() }),
  );
}

export function handleBackgroundTaskEvent(store: ReturnType<typeof createStore>, event: SessionEvent): void {
  store.set(backgroundTasksAtomFamily(event.sessionId), (tasks) => reduceBackgroundTasks(tasks, event, Date.now()));
}
