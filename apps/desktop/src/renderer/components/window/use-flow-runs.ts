import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import { useStore } from 'jotai';
import { useEffect } from 'react';
import { flowRunsAtom, unseenFlowRunsAtom } from '../../atoms/entities/flows.ts';
import { pendingPermissionsAtom } from '../../atoms/sessions/session-requests.ts';
import type { Notifications } from '../../hooks/use-notifications.ts';
import { isWindowWorkspace } from '../../lib/connection/window-workspace.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { routes } from '../../lib/navigate.ts';
import { nameRequestedTool } from '../../lib/text/tool-name.ts';
import { readActiveFlowRuns } from '../../lib/sessions/active-flow-runs.ts';

/** An interrupted run can be resumed, so it has not finished. */
const hasFinished = ({ status }: FlowRunSnapshotDto) => ['completed', 'failed', 'stopped'].includes(status);

/** The window's one subscription to runs; their steps are hidden sessions, which tell nothing of a run. */
export function useFlowRunSubscription(workspaceId: string): void {
  const store = useStore();
  useEffect(
    () =>
      desktopApi().onFlowRunUpdated((id, { snapshot }) => {
        if (id !== workspaceId && !isWindowWorkspace(id)) return;
        store.set(flowRunsAtom, (runs) => ({ ...runs, [snapshot.runId]: snapshot }));
      }),
    [store, workspaceId],
  );
  useEffect(() => void readActiveFlowRuns(store, workspaceId), [store, workspaceId]);
  // The push that told of a run's end may have been lost with the connection.
  useEffect(() => {
    const readAgain = async (known: FlowRunSnapshotDto) => {
      const { slug, runId } = known;
      const snapshot = await desktopApi()
        .getFlowRun(workspaceId, slug, runId)
        .catch(() => null);
      store.set(flowRunsAtom, (runs) => {
        if (runs[runId] !== known) return runs;
        const { [runId]: _stale, ...others } = runs;
        return snapshot ? { ...others, [runId]: snapshot } : others;
      });
    };
    return desktopApi().onReconnected(() => {
      for (const run of Object.values(store.get(flowRunsAtom))) if (!hasFinished(run)) void readAgain(run);
    });
  }, [store, workspaceId]);
}

/** Tells once of each run that ends, and of each step that waits for a permission. */
export function useFlowRunCompletionNotices(notify: Notifications['showRouteNotification']): void {
  const store = useStore();
  useEffect(() => {
    const announced = new Set<string>();
    const isNews = (id: string) => !announced.has(id) && Boolean(announced.add(id));
    const announce = (run: FlowRunSnapshotDto) => {
      const { slug, title: flow = slug, runId, status } = run;
      const route = routes.view.flowRun(slug, runId);
      if (hasFinished(run) && isNews(runId)) {
        store.set(unseenFlowRunsAtom, (unseen) => ({ ...unseen, [runId]: { slug, status } }));
        notify(i18n.t('flows.run.finishedTitle', { flow }), i18n.t(`flows.status.${status}`), route);
      }
      // Only a used-up budget pauses a run by itself, and it can be resumed and stop there again.
      if (status === 'paused' && run.failure && isNews(`${runId} ${run.tokensUsed}`)) {
        store.set(unseenFlowRunsAtom, (unseen) => ({ ...unseen, [runId]: { slug, status } }));
        notify(flow, `${i18n.t('flows.status.paused')}: ${translateEngineText(run.failure, run.said)}`, route);
      }
      for (const { sessionId = '', title } of run.steps) {
        const request = store.get(pendingPermissionsAtom).get(sessionId)?.[0];
        if (!request || !isNews(request.requestId)) continue;
        store.set(unseenFlowRunsAtom, (unseen) => ({ ...unseen, [runId]: { slug, status } }));
        notify(flow, i18n.t('flows.run.permissionAsked', { step: title, tool: nameRequestedTool(request) }), route);
      }
    };
    const announceAll = () => Object.values(store.get(flowRunsAtom)).forEach(announce);
    announceAll();
    const stops = [store.sub(flowRunsAtom, announceAll), store.sub(pendingPermissionsAtom, announceAll)];
    return () => stops.forEach((stop) => stop());
  }, [store, notify]);
}
