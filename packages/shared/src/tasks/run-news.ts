import type { TaskRunSnapshotDto } from '../protocol/tasks.ts';
import { hasEnded } from './run-log.ts';

/** A "limit" is the token budget, which pauses a run. */
export type TaskRunNews = 'completed' | 'failed' | 'stopped' | 'waiting' | 'limit';

const waitingSteps = ({ nodes, replicas = [] }: TaskRunSnapshotDto) =>
  [...nodes, ...replicas].filter(({ awaitingApproval }) => awaitingApproval).map(({ id }) => id);

/** What of a run its user has to hear of who looks elsewhere, in another window or on a phone. */
export function newsOfTaskRun(run: TaskRunSnapshotDto): TaskRunNews | undefined {
  const { status, tokensUsed, tokenBudget } = run;
  if (hasEnded(status)) return status as TaskRunNews;
  if (waitingSteps(run).length > 0) return 'waiting';
  return status === 'paused' && tokenBudget !== undefined && tokensUsed >= tokenBudget ? 'limit' : undefined;
}

/** A run tells of itself many times, and one step can wait after the other. */
export const isSameNews = (one: TaskRunSnapshotDto, other: TaskRunSnapshotDto): boolean =>
  [one, other]
    .map((run) => [run.runId, newsOfTaskRun(run), ...waitingSteps(run)].join())
    .every((key, _, [first]) => key === first);
