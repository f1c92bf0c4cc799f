/*
 * Shows a workspace's automations as a searchable list, with menus to add, change, test and send
 * them, and a notice about faults in their config file. The panel filters the loaded automations
 * by the type in the route, and useRows turns each into what EntityPanel displays. Opening a row
 * goes through navigation, so the selected row is read back from the route and not kept here. The
 * rename and config dialogs are rendered next to the list, outside the rows and menus that open
 * them.
 */
import { AUTOMATIONS_CONFIG_FILE } from '@velto/shared/automations/constants';
import { IconButton, PopupMenu } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { FileCode, LayoutGrid, Plus, Sparkles, Workflow, Zap } from 'lucide-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { automationSelection } from '../../atoms/entities/entity-selection.ts';
import { flowAutomationRequestAtom } from '../../atoms/entities/flows.ts';
import { sendResourceAtom } from '../../atoms/shell.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useAnswer } from '../../hooks/use-answer.ts';
import { getAutomationType } from '../../lib/automations/automation-type.ts';
import type { AutomationListItem } from '../../lib/automations/types.ts';
import { formatShortAge } from '../../lib/dates.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import type { NavigatorProps } from '../../lib/navigation/page-id.ts';
import { EntityPanel } from '../entities/EntityPanel.tsx';
import { ListPlaceholder, ProblemsNotice } from '../panel/list-parts.tsx';
import { EntityListBadge } from '../ui/entity/entity-list-badge.tsx';
import { MenuEntry } from '../ui/menu-entry.tsx';
import { NameDialog } from '../ui/name-dialog.tsx';
import { AutomationMenu } from './AutomationMenu.tsx';
import { BatchAutomationMenu } from './BatchAutomationMenu.tsx';
import { AutomationAvatar } from './marks.tsx';
import { findErrors } from './model/check-config.ts';
import { deriveAutomationSummary } from './model/events.ts';
import { automationCalls, useAutomations } from './use-automations.ts';
import { useConfigEditor } from './use-config-editor.tsx';

/**
 * The selection is shared with BatchAutomationMenu and EntityPanel, so all three must use the same
 * automationSelection.
 */
const { useSelection } = automationSelection;
const getId = ({ id }: AutomationListItem) => id;
const getName = ({ name }: AutomationListItem) => name;
/**
 * The search covers the summary as well as the name, since the row shows both.
 */
const getSearchText = (automation: AutomationListItem) => `${automation.name} ${deriveAutomationSummary(automation)}`;

/**
 * Offers four ways to add: describe it, build it from a flow, take it from the catalog or edit the
 * config file by hand.
 */
function AddMenu({ onAddFlow, onEditFile }: { onAddFlow: () => void; onEditFile?: () => void }) {
  const { t } = useTranslation();
  const { openAddAutomation } = useAppShellContext();
  const openCatalog = () => navigate(routes.view.automationsCatalog());
  return (
    <PopupMenu trigger={<IconButton icon={<Plus />} label={t('sidebarMenu.addAutomation')} />} align="end">
      <MenuEntry icon={Sparkles} label={t('automations.describe')} onClick={openAddAutomation} />
      <MenuEntry icon={Workflow} label={t('automations.flowAutomationTitle')} onClick={onAddFlow} />
      <MenuEntry icon={LayoutGrid} label={t('composer.selectFromCatalog')} onClick={openCatalog} />
      <MenuEntry icon={FileCode} label={t('automations.menuEditConfiguration')} onClick={onEditFile} />
    </PopupMenu>
  );
}

interface FileProblemsProps {
  workspaceId: string;
  automations: AutomationListItem[];
  /** Then the list still shows the last file that could be read. */
  loadError?: string;
}

/** The engine leaves out what is wrong, and goes on with the last sound file where it can read none. */
function FileProblems({ workspaceId, automations, loadError }: FileProblemsProps) {
  const { t } = useTranslation();
  // Reads the config afresh, because the automations in the list don't carry the faults. A missing
  // config is checked as an empty one.
  const check = async () => findErrors((await desktopApi().getAutomations(workspaceId)) ?? {});
  // Until the check has a value there are no errors to show.
  const { value: errors = [] } = useAnswer(check, automations);
  // An unreadable file takes precedence over single faults and becomes one problem for the whole
  // file, with an empty path.
  const problems = loadError ? [{ file: AUTOMATIONS_CONFIG_FILE, path: '', message: loadError }] : errors;
  return <ProblemsNotice title={t('automations.faultyFile')} problems={problems} />;
}

/**
 * Supplies the mapping from automation to row, and the rename dialog that the row menus open. The
 * dialog is returned separately, so that the panel can render it once and it doesn't depend on a
 * menu that closes on a click.
 */
function useRows(open: (automation: AutomationListItem) => void) {
  const { t } = useTranslation();
  const { activeWorkspaceId, workspaces } = useAppShellContext();
  const { actionsOf } = useAutomations(activeWorkspaceId);
  const { isMultiSelectActive, isSelected } = useSelection();
  const send = useSetAtom(sendResourceAtom);
  // The automation being renamed, or undefined while the dialog is closed.
  const [renamed, setRenamed] = useState<AutomationListItem>();

  const menuOf = (automation: AutomationListItem) => {
    const { id, name, enabled } = automation;
    // A row that belongs to a multiple selection gets the menu for the whole selection. A row
    // outside it keeps its own menu, even while others are selected.
    if (isMultiSelectActive && isSelected(id)) return <BatchAutomationMenu />;
    const actions = actionsOf(automation);
    const onSend = () => send({ resourceType: 'automation', resourceIds: [id], resourceLabel: name });
    // The result shows on the automation's page.
    const onTest = () => {
      // The page is opened first and the test is not awaited, so the user is already there while
      // it runs.
      open(automation);
      void actions.onTest();
    };
    return (
      <AutomationMenu
        {...actions}
        enabled={enabled}
        onTest={onTest}
        onRename={() => setRenamed(automation)}
        onSendToWorkspace={workspaces.length > 1 ? onSend : undefined}
      />
    );
  };
  // The time at the end of a row appears only once the automation has run. The off badge comes
  // before the summary, so it stays in view when a long summary is truncated.
  const mapItem = (automation: AutomationListItem) => ({
    icon: <AutomationAvatar event={automation.event} size="sm" />,
    title: automation.name,
    badges: (
      <>
        {!automation.enabled && <EntityListBadge colorClass="bg-fill-2">{t('automations.off')}</EntityListBadge>}
        <span className="truncate">{deriveAutomationSummary(automation)}</span>
      </>
    ),
    trailing: automation.lastExecutedAt && (
      <span className="text-faint text-sm">{formatShortAge(automation.lastExecutedAt)}</span>
    ),
    menu: menuOf(automation),
  });
  // The dialog exists only while an automation is set, so each rename mounts it anew with that
  // automation's name as its initial value.
  const dialog = renamed && (
    <NameDialog
      title={t('common.rename')}
      initialValue={renamed.name}
      failureTitle={t('toast.failedToRename')}
      onSave={automationCalls(activeWorkspaceId, renamed).rename}
      onClose={() => setRenamed(undefined)}
    />
  );
  return { mapItem, dialog };
}

export function AutomationsListPanel({ state: { details, filter } }: NavigatorProps<'automations'>) {
  const { t } = useTranslation();
  const { activeWorkspaceId, openAddAutomation } = useAppShellContext();
  const { automations, load } = useAutomations(activeWorkspaceId);
  // Undefined when the route has no filter; the list then shows automations of all types.
  const type = filter?.automationType;
  // Memoized so that EntityPanel gets the same array until the automations or the type change.
  const items = useMemo(
    () => automations.filter(({ event }) => !type || getAutomationType(event) === type),
    [automations, type],
  );
  // Passing the type along keeps the list filtered after a row is opened. Without it, a click in a
  // filtered list would lead back to the full one.
  const open = ({ id }: AutomationListItem) => navigate(routes.view.automations({ type, automationId: id }));
  const rows = useRows(open);
  const editor = useConfigEditor();
  const requestFlowAutomation = useSetAtom(flowAutomationRequestAtom);
  // An empty request asks for a new flow automation without any presets.
  const addFlow = () => requestFlowAutomation({});
  // The fault notice is left out while there are no automations; the placeholder is then handed
  // the load state instead. Whether it appears depends on the unfiltered list, so a filter without
  // matches doesn't hide it. The workspace id as key remounts the notice on a switch, so that
  // faults of one workspace don't linger in another.
  return (
    <>
      {automations.length > 0 && (
        <FileProblems
          key={activeWorkspaceId}
          workspaceId={activeWorkspaceId}
          automations={automations}
          loadError={load.error}
        />
      )}
      <EntityPanel
        placeId="automations list"
        searchable
        items={items}
        getId={getId}
        getLabel={getName}
        getSearchText={getSearchText}
        searchPlaceholder={t('common.search')}
        mapItem={rows.mapItem}
        selection={automationSelection}
        selectedId={details?.type === 'automation' ? details.automationId : undefined}
        onItemClick={open}
        folderKind="automation"
        workspaceId={activeWorkspaceId}
        containerProps={{ 'aria-label': t('sidebar.automations'), 'data-list-role': 'automations' }}
        addSlot={<AddMenu onAddFlow={addFlow} onEditFile={editor.open} />}
        emptyState={
          <ListPlaceholder
            load={load}
            icon={<Zap />}
            title={t('automations.emptyTitle')}
            description={t('automations.emptyDescription')}
            addLabel={t('sidebarMenu.addAutomation')}
            onAdd={openAddAutomation}
          />
        }
      />
      {rows.dialog}
      {editor.dialog}
    </>
  );
}
