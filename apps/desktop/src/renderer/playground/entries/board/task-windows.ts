/*
 * Turns a kanban task, or one of its subtasks, into the props of a chat preview, with canned
 * orchestrator copy as the conversation. The lookup by session id walks the tasks and hands its
 * match to one of two builders, one for parents and one for subtasks. Both builders end by
 * spreading a constant text block over the shared fields, picked by subtask count or by run state.
 */
import { getModelShortName } from '@velto/shared/config/models';
import type { KanbanSubtask, KanbanTask } from '../../../components/kanban/types.ts';
import type { TaskWindowProps } from './TaskChatPreview.tsx';

const OUTCOMES = {
  done: { statusId: 'done', assistantFollowUp: 'This subtask has completed and reported back to the parent task.' },
  running: {
    statusId: 'in-progress',
    assistantFollowUp: 'This subtask is running now; results will report back to the parent task.',
  },
  pending: {
    statusId: 'todo',
    assistantFollowUp: 'This subtask is queued and will start once upstream work is ready.',
  },
  failed: {
    statusId: 'needs-review',
    assistantFollowUp: 'This subtask failed; the parent task can retry or rerun it.',
  },
  skipped: { statusId: 'done', assistantFollowUp: 'The parent task had no need of this subtask.' },
  cancelled: { statusId: 'todo', assistantFollowUp: 'This subtask was stopped before it had finished.' },
};
const WITH_SUBTASKS = {
  assistantIntro:
    "I'm acting as the orchestrator — here are the subtasks I've spawned, each routed to a best-fit model:",
  assistantFollowUp: "I'll update each subtask here as the spawned sessions report back.",
};
/**
 * Has no `assistantFollowUp`, so the window of a task without subtasks gets no such prop.
 */
const WITHOUT_SUBTASKS = {
  assistantIntro:
    "I'm acting as the orchestrator. No subtasks have been spawned yet — add one from the tile to send it down to run.",
};

export const buildTaskWindowProps = ({ title, projectId, statusId, model, subtasks }: KanbanTask): TaskWindowProps => ({
  title,
  projectId,
  statusId,
  model,
  subtasks,
  userMessage: `Coordinate "${title}" and route each part to the best-fit model.`,
  ...(subtasks.length > 0 ? WITH_SUBTASKS : WITHOUT_SUBTASKS),
});

/**
 * The project is the parent's, and the empty `subtasks` list ends the nesting at one level.
 */
const buildSubtaskWindowProps = ({ title, model, runState }: KanbanSubtask, parent: KanbanTask): TaskWindowProps => ({
  title,
  model,
  projectId: parent.projectId,
  subtasks: [],
  userMessage: title,
  assistantIntro: `Spawned from "${parent.title}" and routed to ${getModelShortName(model)} as the best fit for this subtask.`,
  ...OUTCOMES[runState],
});

/** Of the task, or the subtask, whose session has this id. */
export function findWindowProps(tasks: KanbanTask[], id?: string): TaskWindowProps | undefined {
  // A task's own id is tested before those of its subtasks, and the first match in list order
  // wins.
  for (const task of tasks) {
    if (task.id === id) return buildTaskWindowProps(task);
    const subtask = task.subtasks.find((row) => row.id === id);
    if (subtask) return buildSubtaskWindowProps(subtask, task);
  }
  return undefined;
}
