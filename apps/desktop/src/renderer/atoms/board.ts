import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import type { Session } from '../../shared/types.ts';
import { persistedAtom } from './persisted.ts';
import { projectsAtom } from './entities/workspace-entities.ts';

export type TaskEditorTarget =
  | { mode: 'create'; initialProjectId?: string }
  | { mode: 'edit'; sessionId: string; taskSlug?: string; initialTitle?: string };

const chosenProjectIdsAtom = atom<string[]>([]);

/** Project ids; none means all projects. A deleted project would hide every tile, and the menu couldn't untick it. */
export const kanbanProjectFilterAtom = atom(
  (get) => get(chosenProjectIdsAtom).filter((id) => get(projectsAtom).some(({ config }) => config.id === id)),
  (_get, set, projectIds: string[]) => set(chosenProjectIdsAtom, projectIds),
);
/** Set from outside the board too, before going there. */
export const kanbanEditorTargetAtom = atom<TaskEditorTarget | null>(null);

/** The last run of each task, by the task's slug. */
export const taskRunsAtom = atom<Readonly<Record<string, TaskRunSnapshotDto>>>({});

export const stepsOf = ({ nodes, replicas = [] }: TaskRunSnapshotDto) => [...nodes, ...replicas];

/**
 * Whether a chat has worked for the run of a task, which tells what became of it. What its user wrote there later is no
 * longer the run's.
 */
export function hasWorkedForRun(
  runs: Readonly<Record<string, TaskRunSnapshotDto>>,
  { id, messages }: Session,
): boolean {
  const isOnlyAsked = messages.filter(({ role }) => role === 'user').length <= 1;
  return Object.values(runs).some(
    (run) =>
      (run.status === 'verifying' && run.orchestratorSessionId === id) ||
      stepsOf(run).some(
        ({ sessionId, state }) => sessionId === id && (state === 'running' || (state === 'cancelled' && isOnlyAsked)),
      ),
  );
}

/** What a task's chat and tile show of its last run. By the task's slug; a chat that is no task has none. */
export const taskRunStateFamily = atomFamily((slug: string) =>
  atom((get) => {
    const run = get(taskRunsAtom)[slug];
    if (run?.status === 'running' || run?.status === 'verifying') return 'working';
    return run && stepsOf(run).some(({ awaitingApproval }) => awaitingApproval) ? 'waiting' : undefined;
  }),
);

/** The id of the toast about a started run. A task's details show the run themselves, and it would cover them. */
export const TASK_STARTED_TOAST = 'task-started';

export type BoardView = 'board' | 'list' | 'table';
export const boardViewAtom = persistedAtom<BoardView>('board-view', 'board');

/** Hex colours by column id. */
export const kanbanColumnColorsAtom = persistedAtom<Record<string, string>>('kanban-column-colors', {});
/** By column id, the status that a task takes when it is dropped there. */
export const kanbanColumnStatusAtom = persistedAtom<Record<string, string>>('kanban-column-status', {});
export const kanbanLivePulseAtom = persistedAtom('kanban-live-pulse', true);
