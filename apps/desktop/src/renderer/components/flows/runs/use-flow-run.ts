import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import { useAtomValue } from 'jotai';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { flowRunsAtom } from '../../../atoms/entities/flows.ts';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { failWith } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';

export type RunControl = 'pauseFlow' | 'resumeFlow' | 'stopFlow';

/** The pushed snapshot of a run, else the stored one. */
export function useFlowRun(workspaceId: string, slug: string, runId: string) {
  const { t } = useTranslation();
  const stored = useAnswer(() => desktopApi().getFlowRun(workspaceId, slug, runId));
  const run: FlowRunSnapshotDto | undefined = useAtomValue(flowRunsAtom)[runId] ?? stored.value ?? undefined;
  const { reload } = stored;
  useEffect(() => desktopApi().onReconnected(reload), [reload]);
  // A control is confirmed by the next status, never by the answer to its call.
  const [pending, setPending] = useState<{ control: RunControl; status?: string }>();
  if (pending && pending.status !== run?.status) setPending(undefined);

  const control = (name: RunControl) => {
    setPending({ control: name, status: run?.status });
    desktopApi()
      [name](workspaceId, slug, runId)
      .catch((failure: unknown) => {
        setPending(undefined);
        failWith(t('flows.run.toastControlFailed'))(failure);
      });
  };
  const rerun = async () => {
    const next = await desktopApi()
      .rerunFlow(workspaceId, slug, runId)
      .catch(failWith(t('flows.toastRunFailed')));
    if (!next) return;
    if (next.warnedRevisionChanged)
      toast.warning(t('flows.run.toastRevisionChanged', { from: next.previousRevision, to: next.revision }));
    navigate(routes.view.flowRun(slug, next.runId));
  };
  return {
    run,
    isLoading: !run && stored.isLoading,
    error: run ? undefined : stored.error,
    pendingControl: pending?.control,
    control,
    rerun,
  };
}

/** Read again when a run begins or changes its status, not with every count of tokens. */
export function useFlowRunList(workspaceId: string, slug: string) {
  const fingerprint = Object.values(useAtomValue(flowRunsAtom))
    .filter((run) => run.slug === slug)
    .map(({ runId, status }) => `${runId}:${status}`)
    .join();
  const {
    value: runs = [],
    reload,
    ...load
  } = useAnswer(() => desktopApi().listFlowRuns(workspaceId, slug), fingerprint);
  // Of runs that began while the connection was lost no push has told.
  useEffect(() => desktopApi().onReconnected(reload), [reload]);
  return { runs, load: { ...load, refresh: reload } };
}
