/*
 * Draws a still picture of a task's chat: a title bar, the user's message, the assistant's answer
 * with the subtasks it spawned, and an input bar. All of it follows from the props and the mock
 * lookups; there is no state, and the input bar is plain markup that takes no text.
 */
import { ArrowUp, Workflow } from 'lucide-react';
import { Dot, ModelChip, StatusBadge } from '../../../components/kanban/chips/chips.tsx';
import { SubtaskRow } from '../../../components/kanban/chips/subtasks.tsx';
import type { KanbanTask } from '../../../components/kanban/types.ts';
import { mockLookups } from '../../samples/board.ts';

/**
 * The task fields keep the types of `KanbanTask`, so a task's own values fit without conversion;
 * only the three texts are extra.
 */
export interface TaskWindowProps extends Pick<KanbanTask, 'title' | 'model' | 'subtasks' | 'projectId' | 'statusId'> {
  userMessage: string;
  assistantIntro: string;
  assistantFollowUp?: string;
}

/** A picture of a task in a window of its own. No screen shows it. */
export function TaskChatPreview({ title, model, subtasks, projectId = '', statusId, ...texts }: TaskWindowProps) {
  // A project or status that the lookups don't know gives undefined, and the header then leaves
  // out its dot or badge.
  const project = mockLookups.projectsById.get(projectId);
  const status = mockLookups.statusesById.get(statusId);
  // The subtasks are tested with `> 0` because a bare length of zero would be printed as a 0.
  return (
    <div className="flex min-h-0 w-full flex-1 flex-col">
      <header className="border-line flex items-center gap-2 border-b p-3">
        {project && <Dot color={project.color} />}
        <span className="flex-1 truncate font-semibold">{title}</span>
        {status && <StatusBadge status={status} />}
      </header>
      <div className="mx-auto flex w-full max-w-xl flex-1 flex-col gap-3 overflow-y-auto p-4">
        <p className="bg-bubble max-w-4/5 self-end rounded-xl px-3 py-2">{texts.userMessage}</p>
        <p className="text-faint flex items-center gap-2 text-sm">
          <Workflow className="size-3.5" />
          Task mode · orchestrator <ModelChip model={model} />
        </p>
        <p>{texts.assistantIntro}</p>
        {subtasks.length > 0 && (
          <section className="ring-line divide-line divide-y rounded-lg p-2 ring-1">
            <h3 className="text-muted p-1 text-sm">Spawned subtasks</h3>
            {subtasks.map((subtask) => (
              <SubtaskRow key={subtask.id} subtask={subtask} />
            ))}
          </section>
        )}
        {texts.assistantFollowUp && <p>{texts.assistantFollowUp}</p>}
      </div>
      <div className="ring-line text-faint m-3 flex items-center gap-3 rounded-xl p-3 ring-1">
        <ModelChip model={model} />
        <span className="flex-1">Reply to this task…</span>
        <ArrowUp className="size-4" />
      </div>
    </div>
  );
}
