import type { TaskResultsDto } from '@velto/shared/protocol/tasks';
import { useAtomValue } from 'jotai';
import { taskRunsAtom } from '../../../atoms/board.ts';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';

export interface TaskAddress {
  workspaceId: string;
  slug: string;
  /** The task's orchestrator. */
  sessionId: string;
}

export interface TaskRun {
  results?: TaskResultsDto;
  error?: string;
  reload: () => void;
}

/** The latest run, read again with every change that the server tells of it. */
export function useTaskRun({ workspaceId, slug }: TaskAddress): TaskRun {
  const change = useAtomValue(taskRunsAtom)[slug];
  const { value: results, error, reload } = useAnswer(() => desktopApi().getTaskResults(workspaceId, slug), change);
  return { results, error, reload };
}
