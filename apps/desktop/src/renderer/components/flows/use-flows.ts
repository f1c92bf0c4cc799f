/*
 * Holds what can be done with a flow from a list: run, edit, schedule, duplicate, delete and open
 * its last run. useFlows pairs the list with actionsOf, which builds the handlers for one flow.
 * They call the desktop API, change the route or put a request into an atom for a dialog
 * elsewhere. Failures end in a toast, so the handlers can be called without awaiting them.
 */
import { i18n } from '@velto/shared/i18n/instance';
import type { FlowRunRequest } from '@velto/shared/protocol/flows';
import { useStore } from 'jotai';
import { useTranslation } from 'react-i18next';
import {
  flowAutomationRequestAtom,
  flowLists,
  flowRunRequestAtom,
  type FlowListItem,
} from '../../atoms/entities/flows.ts';
import { focusedPanelRouteAtom } from '../../atoms/panel-stack.ts';
import { useEntityList } from '../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import { describeFirstError } from '../../lib/text/first-error.ts';
import { confirmDeletion } from '../ui/confirm.ts';
import { failWith } from '../ui/show-failure.ts';
import { toast } from '../ui/toaster.tsx';
import { forgetFlowDraft } from './editor/use-flow-draft.ts';

/** Opens the run's page, or says why there is none. Answers whether it started. */
export async function runFlow(workspaceId: string, { slug, params, input }: FlowRunRequest): Promise<boolean> {
  // Input of nothing but spaces is sent as undefined, the same as no input.
  const request = { slug, params, input: input?.trim() || undefined };
  const run = await desktopApi()
    .runFlow(workspaceId, request)
    .catch(failWith(i18n.t('flows.toastRunFailed')));
  // After a failure the toast has been shown and there is no run, so the route stays as it is and
  // the answer is false.
  if (run) navigate(routes.view.flowRun(slug, run.runId));
  return Boolean(run);
}

async function duplicateFlow(workspaceId: string, slug: string): Promise<void> {
  const { spec, validation } = await desktopApi().getFlow(workspaceId, slug);
  // A flow that can't be parsed has no spec to copy. The error goes to the toast of onDuplicate.
  if (!spec) throw new Error(describeFirstError(validation));
  // JSON is also valid YAML, so the spec needs no YAML writer. The new id comes after the spread
  // to replace the old one: report becomes report-copy.
  const yaml = JSON.stringify({ ...spec, id: `${slug}-copy` });
  const copy = await desktopApi().saveFlow(workspaceId, { yaml, isNew: true });
  // An invalid copy is reported in the answer and not by a rejection, so it needs its own check
  // before the route changes.
  if (!copy.validation.valid) throw new Error(describeFirstError(copy.validation));
  navigate(routes.view.flow(copy.slug));
}

/** No operation changes the list: that follows the disk. */
export function useFlows(workspaceId: string) {
  const { t } = useTranslation();
  const store = useStore();
  const [flows, load] = useEntityList(flowLists, workspaceId);
  const actionsOf = (flow: FlowListItem) => {
    const { slug, title, lastRun } = flow;
    const onOpenRun = (runId: string) => navigate(routes.view.flowRun(slug, runId));
    const askAndDelete = async () => {
      // The order matters: nothing happens without a yes, and the draft is dropped only after the
      // deletion has succeeded, so a failed one loses no edits.
      if (!(await confirmDeletion(title))) return;
      await desktopApi().deleteFlow(workspaceId, slug);
      forgetFlowDraft(workspaceId, slug);
      // The route is read from the store at this point, since the user may have moved on while the
      // deletion ran. The slash added to both sides makes the match end at a whole part of the
      // path: report-copy does not count as report, but the flow's own page and those below it do.
      if (`${store.get(focusedPanelRouteAtom)}/`.startsWith(`${routes.view.flow(slug)}/`))
        navigate(routes.view.flows());
    };
    return {
      // A flow that asks for input or has params goes to the request atom first. Any other starts
      // at once, and runFlow handles its own failure.
      onRun: () =>
        flow.ask || flow.params.length > 0 ? store.set(flowRunRequestAtom, flow) : void runFlow(workspaceId, { slug }),
      onEdit: () => navigate(routes.view.flowEdit(slug)),
      // Nobody would be there to answer it.
      onSchedule: flow.ask ? undefined : () => store.set(flowAutomationRequestAtom, { slug }),
      onOpenRun,
      // Opens the latest run and not a list. A flow that has never run gets a toast instead.
      onOpenRuns: () => (lastRun ? onOpenRun(lastRun.runId) : toast.info(t('flows.run.noRunsTitle'))),
      onDuplicate: () => void duplicateFlow(workspaceId, slug).catch(failWith(t('flows.toastDuplicateFailed'))),
      onDelete: () => void askAndDelete().catch(failWith(t('flows.toastDeleteFailed'))),
    };
  };
  return { flows, load, actionsOf };
}
