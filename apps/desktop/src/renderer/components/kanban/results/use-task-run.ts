import { describeFailure } from '@velto/shared/i18n/engine-text';
import type { TaskResultsDto, TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { atom, useAtomValue } from 'jotai';
import { useEffect, useMemo, useReducer, useState } from 'react';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';

export interface TaskAddress {
  workspaceId: string;
  slug: string;
  /** The task's orchestrator. */
  sessionId: string;
}

export interface TaskRun {
  results?: TaskResultsDto;
  /** Only while the server has the run in memory. */
  live?: TaskRunSnapshotDto | null;
  tokenBudget?: number;
  error?: string;
  reload: () => void;
}

/** A budget or a backoff changes a run without touching any session. */
const POLL_MS = 3000;

async function readRun(workspaceId: string, slug: string) {
  const results = await desktopApi().getTaskResults(workspaceId, slug);
  if (!results.runId) return { results, live: null };
  const { run: live, spec } = await desktopApi().getTask(workspaceId, slug, results.runId);
  return { results, live, tokenBudget: spec?.token_budget };
}

/** Tasks have no push, so the latest run is read again whenever one of its sessions moves on. */
export function useTaskRun({ workspaceId, slug, sessionId }: TaskAddress): TaskRun {
  const [state, setState] = useState<Omit<TaskRun, 'reload'>>({});
  const [round, reload] = useReducer((count: number) => count + 1, 0);
  const progressAtom = useMemo(
    () =>
      atom((get) =>
        [...get(sessionMetaMapAtom).values()]
          .filter(({ id, parentSessionId }) => id === sessionId || parentSessionId === sessionId)
          .map(({ sessionStatus, isProcessing }) => `${sessionStatus} ${isProcessing}`)
          .join(),
      ),
    [sessionId],
  );
  const progress = useAtomValue(progressAtom);
  useEffect(() => {
    let isCurrent = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    readRun(workspaceId, slug).then(
      (run) => {
        if (!isCurrent) return;
        setState(run);
        if (run.live?.status === 'running' || run.live?.status === 'verifying') timer = setTimeout(reload, POLL_MS);
      },
      (error) => isCurrent && setState((before) => ({ ...before, error: describeFailure(error) ?? String(error) })),
    );
    return () => {
      isCurrent = false;
      clearTimeout(timer);
    };
  }, [workspaceId, slug, progress, round]);
  return { ...state, reload };
}
