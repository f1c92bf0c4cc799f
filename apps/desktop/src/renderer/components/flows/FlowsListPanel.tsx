/*
 * Fills the list panel of the flows section, either with the flows or with the runs of one flow,
 * depending on what the navigation state has open. A click on a flow only navigates; the mark on
 * the open row then follows from the new state. While the panel is mounted, it also clears the
 * record of unseen runs.
 */
import { IconButton } from '@velto/ui';
import { useAtom } from 'jotai';
import { LayoutGrid, Workflow } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { flowSelection } from '../../atoms/entities/entity-selection.ts';
import { NEW_FLOW, unseenFlowRunsAtom, type FlowListItem } from '../../atoms/entities/flows.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { navigate, routes } from '../../lib/navigate.ts';
import type { NavigatorProps } from '../../lib/navigation/page-id.ts';
import { EntityPanel } from '../entities/EntityPanel.tsx';
import { RunIcon } from '../entities/flows/run-status.tsx';
import { AddButton, ListPlaceholder } from '../panel/list-parts.tsx';
import { EntityListBadge } from '../ui/entity/entity-list-badge.tsx';
import { FlowMenu } from './FlowMenu.tsx';
import { FlowRunsListPanel } from './runs/FlowRunsListPanel.tsx';
import { useFlows } from './use-flows.ts';

/**
 * These helpers stand outside the component and so keep their identity from one render to the
 * next.
 */
const getId = ({ slug }: FlowListItem) => slug;
const getTitle = ({ title }: FlowListItem) => title;
/**
 * Includes the slug, so a flow can be found by it although its row doesn't show it.
 */
const getSearchText = ({ title, slug, description }: FlowListItem) => [title, slug, description].join(' ');
/** A flow that was given none bears its title there. */
const ownDescription = ({ title, description }: FlowListItem) => (description === title ? '' : description);
const open = ({ slug }: FlowListItem) => navigate(routes.view.flow(slug));

/** As in "week, depth? → summary". */
export function signatureOf({ params, outputs }: FlowListItem): string {
  // A question mark follows the name of a parameter that may be left out.
  const takes = params.map(({ name, required }) => (required ? name : `${name}?`)).join(', ');
  const gives = outputs.map(({ name }) => name).join(', ');
  // A side without names becomes a dash: no parameters and the output summary give "— → summary".
  // With neither, the text is empty, which lets a row fall back to the description.
  return takes || gives ? `${takes || '—'} → ${gives || '—'}` : '';
}

function FlowList({ selectedId }: { selectedId?: string }) {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const { flows, load, actionsOf } = useFlows(activeWorkspaceId);
  // Shared by the add button and the empty list's placeholder, so both open the editor with
  // NEW_FLOW in the place of a slug.
  const add = { addLabel: t('flows.new'), onAdd: () => navigate(routes.view.flowEdit(NEW_FLOW)) };
  // The second line of a row holds the signature, or else the flow's own description, after an
  // error badge if the flow isn't valid. That same validity is passed to the menu as canRun.
  const mapItem = (flow: FlowListItem) => ({
    icon: <Workflow className="text-muted size-4" />,
    title: flow.title,
    badges: (
      <>
        {!flow.valid && (
          <EntityListBadge colorClass="bg-destructive/10 text-destructive-ink">{t('common.error')}</EntityListBadge>
        )}
        <span className="truncate">{signatureOf(flow) || ownDescription(flow)}</span>
      </>
    ),
    trailing: flow.lastRun && <RunIcon status={flow.lastRun.status} />,
    menu: <FlowMenu {...actionsOf(flow)} canRun={flow.valid} />,
  });
  const catalog = (
    <IconButton
      icon={<LayoutGrid />}
      label={t('composer.selectFromCatalog')}
      onClick={() => navigate(routes.view.flowsCatalog())}
    />
  );
  return (
    <EntityPanel
      placeId="flows list"
      searchable
      items={flows}
      getId={getId}
      getLabel={getTitle}
      getSearchText={getSearchText}
      searchPlaceholder={t('common.search')}
      mapItem={mapItem}
      selection={flowSelection}
      selectedId={selectedId}
      onItemClick={open}
      folderKind="flow"
      workspaceId={activeWorkspaceId}
      containerProps={{ 'aria-label': t('sidebar.flows'), 'data-list-role': 'flows' }}
      addSlot={
        <>
          {catalog}
          <AddButton {...add} />
        </>
      }
      emptyState={
        <ListPlaceholder
          {...add}
          load={load}
          icon={<Workflow />}
          title={t('flows.emptyTitle')}
          description={t('flows.emptyDescription')}
        />
      }
    />
  );
}

/** The flows; while a run is open, the runs of its flow. */
export function FlowsListPanel({ state: { details } }: NavigatorProps<'flows'>) {
  const [unseen, setUnseen] = useAtom(unseenFlowRunsAtom);
  // Runs again whenever the record changes, so entries that arrive while the panel is open are
  // cleared too. The check for length is needed: each {} is a new object, and setting it without a
  // condition would trigger the effect again and again.
  useEffect(() => {
    if (Object.keys(unseen).length > 0) setUnseen({});
  }, [unseen, setUnseen]);
  // The key mounts a fresh panel when a run of another flow is opened, while moving between runs
  // of the same flow keeps the panel.
  if (details?.type === 'flow-run')
    return <FlowRunsListPanel key={details.flowSlug} slug={details.flowSlug} selectedRunId={details.runId} />;
  // Not every kind of details has a flowSlug, hence the check; without one no row is marked.
  return <FlowList selectedId={details && 'flowSlug' in details ? details.flowSlug : undefined} />;
}
