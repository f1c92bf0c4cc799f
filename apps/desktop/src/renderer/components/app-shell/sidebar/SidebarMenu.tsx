/*
 * Holds the context menus of the sidebar's entries, put together from a few small items that add,
 * configure or delete. Changes to statuses, labels and views go to the desktop API with the id of
 * the active workspace, and a failed call ends in showFailure. Deleting asks first, and a callback
 * from the caller decides what happens once it is done. Adding a label only sets an atom that asks
 * for its name.
 */
import type { ViewConfig } from '@velto/shared/views/types';
import { StyledDropdownMenuSeparator, usePlatform } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { AppWindow, ArrowDown, ArrowUp, CheckCheck, Plus, Settings2, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { routes } from '../../../../shared/routes.ts';
import type { SettingsSubpage } from '../../../../shared/settings-pages.ts';
import { newLabelAtom } from '../../../atoms/shell.ts';
import { useActiveWorkspace, useAppShellContext, useIsWorkElsewhere } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { navigate } from '../../../lib/navigate.ts';
import { placeInWorkspace } from '../../../lib/place-in-workspace.ts';
import { getViewName } from '../../../lib/sessions/display/view-name.ts';
import { confirmDeletion } from '../../ui/confirm.ts';
import { MenuEntry } from '../../ui/menu-entry.tsx';
import { showFailure } from '../../ui/show-failure.ts';

/**
 * The click handler calls onAdd with no arguments, so a function passed in directly doesn't
 * receive the click event as its first parameter.
 */
export function AddItem({ labelKey, onAdd }: { labelKey: string; onAdd: () => void }) {
  const { t } = useTranslation();
  return <MenuEntry icon={Plus} label={t(labelKey)} onClick={() => onAdd()} />;
}

function ConfigureItem({ labelKey, subpage }: { labelKey: string; subpage: SettingsSubpage }) {
  const { t } = useTranslation();
  return <MenuEntry icon={Settings2} label={t(labelKey)} onClick={() => navigate(routes.view.settings(subpage))} />;
}

interface DeleteItemProps {
  labelKey: string;
  name: string;
  /**
   * The resolved value is ignored. Failure has to come as a rejection, or onDeleted runs as if the
   * deletion had worked.
   */
  remove: () => Promise<unknown>;
  onDeleted: () => void;
}

function DeleteItem({ labelKey, name, remove, onDeleted }: DeleteItemProps) {
  const { t } = useTranslation();
  // A "no" ends this quietly. The order matters: onDeleted runs only after remove has resolved, so
  // a failed deletion shows its error and leaves the user in place.
  const ask = async () => {
    if (!(await confirmDeletion(name))) return;
    await remove();
    onDeleted();
  };
  return (
    <MenuEntry icon={Trash2} label={t(labelKey)} variant="destructive" onClick={() => void ask().catch(showFailure)} />
  );
}

/**
 * The URL itself says both what to do and in what kind of window, so the shell's onOpenUrl is all
 * that this needs.
 */
export function NewChatMenu() {
  const { t } = useTranslation();
  const { onOpenUrl } = useAppShellContext();
  return (
    <MenuEntry
      icon={AppWindow}
      label={t('sidebarMenu.openInNewWindow')}
      onClick={() => onOpenUrl('velto://action/new-session?window=focused')}
    />
  );
}

export const StatusesMenu = () => <ConfigureItem labelKey="sidebarMenu.configureStatuses" subpage="statuses" />;

/** Also the way to reorder by keyboard or finger, which can't drag here. */
export function StatusMenu({ statusId }: { statusId: string }) {
  const { t } = useTranslation();
  const { activeWorkspaceId, sessionStatuses } = useAppShellContext();
  // The API takes the complete order, not a single move, so the ids of all statuses are gathered
  // here.
  const ids = sessionStatuses.map(({ id }) => id);
  const index = ids.indexOf(statusId);
  // Takes the id out and then inserts it into the shortened list, so the place is its final index.
  // With a, b, c, moving b to 2 gives a, c and then a, c, b. The copies made by toSpliced leave
  // ids as it was. For a listed status, the disabled items at both ends keep the place within the
  // list.
  const moveTo = (place: number) =>
    void desktopApi()
      .reorderStatuses(activeWorkspaceId, ids.toSpliced(index, 1).toSpliced(place, 0, statusId))
      .catch(showFailure);
  return (
    <>
      <MenuEntry
        icon={ArrowUp}
        label={t('sidebarMenu.moveUp')}
        disabled={index === 0}
        onClick={() => moveTo(index - 1)}
      />
      <MenuEntry
        icon={ArrowDown}
        label={t('sidebarMenu.moveDown')}
        disabled={index === ids.length - 1}
        onClick={() => moveTo(index + 1)}
      />
      <StyledDropdownMenuSeparator />
      <StatusesMenu />
    </>
  );
}

export function AllChatsMenu() {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const markAllRead = () => void desktopApi().markAllSessionsRead(activeWorkspaceId).catch(showFailure);
  return (
    <>
      <MenuEntry icon={CheckCheck} label={t('sidebarMenu.markAllRead')} onClick={markAllRead} />
      <StatusesMenu />
    </>
  );
}

/** Of one label, or without one of their heading. */
export function LabelsMenu({ label }: { label?: { id: string; name: string; onDeleted: () => void } }) {
  const { activeWorkspaceId } = useAppShellContext();
  // From a label's menu the new label gets that label as its parent; from the heading the parentId
  // is undefined. The item for deletion needs an id and a name, so the heading has none.
  const askForName = useSetAtom(newLabelAtom);
  return (
    <>
      <AddItem labelKey="sidebarMenu.addNewLabel" onAdd={() => askForName({ parentId: label?.id })} />
      <ConfigureItem labelKey="sidebarMenu.editLabels" subpage="labels" />
      {label && (
        <>
          <StyledDropdownMenuSeparator />
          <DeleteItem
            labelKey="sidebarMenu.deleteLabel"
            name={label.name}
            remove={() => desktopApi().deleteLabel(activeWorkspaceId, label.id)}
            onDeleted={label.onDeleted}
          />
        </>
      )}
    </>
  );
}

/** Views are written by hand, in a file of the workspace. */
export function EditViewsItem() {
  const { t } = useTranslation();
  const workspace = useActiveWorkspace();
  const isWorkElsewhere = useIsWorkElsewhere();
  const { onOpenFileExternal } = usePlatform();
  // Does nothing without a workspace, or on a platform that offers no way to open files. The item
  // is also disabled while the work is elsewhere, which this function doesn't check itself.
  const edit = () => workspace && onOpenFileExternal?.(placeInWorkspace(workspace, 'views.json'));
  return (
    <MenuEntry
      icon={Settings2}
      label={t('sidebarMenu.editViews')}
      disabled={!workspace || isWorkElsewhere}
      onClick={edit}
    />
  );
}

/**
 * A view is deleted by saving the list without it. It is matched by id, so if it is already gone
 * by then, the list is saved as it was read and onDeleted still runs.
 */
export function ViewsMenu({ view, onDeleted }: { view: ViewConfig; onDeleted: () => void }) {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  // The whole list is written, so it is read anew: it may have changed while the question stood.
  const remove = async () => {
    const views = await desktopApi().listViews(activeWorkspaceId);
    await desktopApi().saveViews(
      activeWorkspaceId,
      views.filter(({ id }) => id !== view.id),
    );
  };
  return (
    <>
      <EditViewsItem />
      <StyledDropdownMenuSeparator />
      <DeleteItem labelKey="sidebarMenu.deleteView" name={getViewName(view, t)} remove={remove} onDeleted={onDeleted} />
    </>
  );
}
