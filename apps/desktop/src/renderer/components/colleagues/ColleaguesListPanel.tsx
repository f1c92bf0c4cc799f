/*
 * Shows a workspace's colleagues as a searchable list and ties each row to what can be done with
 * it. The colleagues and the actions come from useColleagues for the active workspace, while the
 * list, its search and its selection are left to EntityPanel. A click only navigates; which row is
 * marked as open follows from the colleagueId in the navigator state.
 */
import type { Colleague } from '@velto/shared/colleagues/types';
import { StyledDropdownMenuSeparator } from '@velto/ui';
import { MessageSquarePlus, Trash2, Users } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { colleagueSelection } from '../../atoms/entities/entity-selection.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { navigate, routes } from '../../lib/navigate.ts';
import type { NavigatorProps } from '../../lib/navigation/page-id.ts';
import { EntityPanel } from '../entities/EntityPanel.tsx';
import { AddButton, ListPlaceholder } from '../panel/list-parts.tsx';
import { MenuEntry } from '../ui/menu-entry.tsx';
import { ColleagueAvatar } from './ColleagueAvatar.tsx';
import { useColleagues } from './use-colleagues.ts';

/**
 * These helpers need nothing from the component, so they stand outside it and keep the same
 * identity from one render to the next.
 */
const getId = ({ id }: Colleague) => id;
const getName = ({ name }: Colleague) => name;
/**
 * The role is searched along with the name: "Ada" with the role "Tester" gives "Ada Tester".
 */
const getSearchText = ({ name, role }: Colleague) => `${name} ${role}`;
const open = ({ id }: Colleague) => navigate(routes.view.colleagues(id));

/**
 * Knows neither the colleague nor the workspace, as mapItem binds both into the callbacks. It
 * doesn't ask before deleting, because remove in useColleagues does.
 */
function ColleagueMenu({ onGiveJob, onDelete }: { onGiveJob: () => void; onDelete: () => void }) {
  const { t } = useTranslation();
  return (
    <>
      <MenuEntry icon={MessageSquarePlus} label={t('colleagues.giveJob')} onClick={onGiveJob} />
      <StyledDropdownMenuSeparator />
      <MenuEntry icon={Trash2} label={t('colleagues.delete')} variant="destructive" onClick={onDelete} />
    </>
  );
}

export function ColleaguesListPanel({ state: { details } }: NavigatorProps<'colleagues'>) {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const { colleagues, load, create, startChat, remove } = useColleagues(activeWorkspaceId);
  // Spread into the add button and the empty state alike, so label and action can't drift apart.
  const add = { addLabel: t('colleagues.add'), onAdd: create };
  // A colleague with an empty role and no steps gets falsy values here instead of elements, so its
  // row has neither badge nor step count.
  const mapItem = (colleague: Colleague) => ({
    icon: <ColleagueAvatar colleague={colleague} workspaceId={activeWorkspaceId} />,
    title: colleague.name,
    badges: colleague.role && (
      <span className="truncate" title={colleague.role}>
        {colleague.role}
      </span>
    ),
    trailing: Boolean(colleague.steps?.length) && (
      <span className="text-faint text-xs">{t('colleagues.stepCount', { count: colleague.steps?.length })}</span>
    ),
    menu: <ColleagueMenu onGiveJob={() => startChat(colleague)} onDelete={() => remove(colleague)} />,
  });
  return (
    <EntityPanel
      placeId="colleagues list"
      searchable
      items={colleagues}
      getId={getId}
      getLabel={getName}
      getSearchText={getSearchText}
      searchPlaceholder={t('colleagues.searchPlaceholder')}
      mapItem={mapItem}
      selection={colleagueSelection}
      selectedId={details?.colleagueId}
      onItemClick={open}
      workspaceId={activeWorkspaceId}
      containerProps={{ 'aria-label': t('sidebar.colleagues'), 'data-list-role': 'colleagues' }}
      addSlot={<AddButton {...add} />}
      emptyState={
        <ListPlaceholder
          {...add}
          load={load}
          icon={<Users />}
          title={t('colleagues.emptyTitle')}
          description={t('colleagues.emptyDescription')}
        />
      }
    />
  );
}
