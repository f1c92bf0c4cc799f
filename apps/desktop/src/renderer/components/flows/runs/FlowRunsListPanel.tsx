/*
 * Lists the runs of one flow beside the page of the selected run. useFlowRunList supplies the runs
 * and their loading state, mapItem turns each run into a row for EntityPanel, and a click changes
 * the route. The selection is not kept here: it comes back in as selectedRunId.
 */
import type { FlowRunListItemDto } from '@velto/shared/protocol/flows';
import { IconButton } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { ArrowLeft, Bot, MessageSquare, MousePointerClick, Workflow } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { flowSelection } from '../../../atoms/entities/entity-selection.ts';
import { flowsAtom } from '../../../atoms/entities/flows.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { navigate, routes } from '../../../lib/navigate.ts';
import { EntityPanel } from '../../entities/EntityPanel.tsx';
import { formatRunFigures, formatStart } from '../../entities/flows/run-figures.ts';
import { StatusChip } from '../../entities/flows/run-status.tsx';
import { ListPlaceholder } from '../../panel/list-parts.tsx';
import { useFlowRunList } from './use-flow-run.ts';

/**
 * The keys are the kinds of trigger a run can name. A new kind needs an icon here and a text under
 * flows.run.trigger, since mapItem looks up both by it.
 */
const TRIGGER_ICONS = { ui: MousePointerClick, session: MessageSquare, automation: Bot };
const getId = ({ runId }: FlowRunListItemDto) => runId;

export function FlowRunsListPanel({ slug, selectedRunId }: { slug: string; selectedRunId?: string }) {
  const { t } = useTranslation();
  const { runs, load } = useFlowRunList(useAppShellContext().activeWorkspaceId, slug);
  // Undefined when the flow is not in the list, for example after its deletion. The header then
  // shows the slug, and the runs are listed all the same.
  const title = useAtomValue(flowsAtom).find((flow) => flow.slug === slug)?.title;
  const mapItem = (run: FlowRunListItemDto) => {
    // A run that does not say what started it counts as started from the window. A missing name is
    // filtered out below, so no separator is left hanging after the trigger.
    const { kind = 'ui', name } = run.invokedBy ?? {};
    const Icon = TRIGGER_ICONS[kind];
    return {
      icon: <Icon className="text-muted size-4" />,
      title: formatStart(run),
      subtitle: formatRunFigures(run),
      badges: (
        <>
          <StatusChip status={run.status} />
          <span className="truncate">{[t(`flows.run.trigger.${kind}`), name].filter(Boolean).join(' · ')}</span>
        </>
      ),
    };
  };
  // The runs are an empty list until the first answer is in, so the header counts 0 until then.
  // The placeholder gets the load state with its refresh, to tell an empty list from one that is
  // loading or has failed.
  return (
    <>
      <div className="flex items-center gap-1.5 px-2 py-1.5">
        <IconButton icon={<ArrowLeft />} label={t('common.back')} onClick={() => navigate(routes.view.flow(slug))} />
        <div className="min-w-0">
          <p className="truncate font-medium">{title ?? slug}</p>
          <p className="text-muted text-sm">
            {t('flows.menuRuns')}: {runs.length}
          </p>
        </div>
      </div>
      <EntityPanel
        placeId="flow runs list"
        items={runs}
        getId={getId}
        mapItem={mapItem}
        selection={flowSelection}
        selectedId={selectedRunId}
        onItemClick={({ runId }) => navigate(routes.view.flowRun(slug, runId))}
        containerProps={{ 'aria-label': t('flows.menuRuns'), 'data-list-role': 'flow-runs' }}
        emptyState={
          <ListPlaceholder
            load={load}
            icon={<Workflow />}
            title={t('flows.run.noRunsTitle')}
            description=""
            addLabel=""
          />
        }
      />
    </>
  );
}
