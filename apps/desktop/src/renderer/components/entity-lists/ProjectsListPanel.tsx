/*
 * Shows a workspace's projects in a searchable panel with folders and a menu on each row.
 * `useProjectFolderStore` brings project folders into the shape that `EntityPanel` takes, with
 * members derived from the projects themselves. Creating, renaming and deleting a project only set
 * atoms here, while opening one or its chats navigates. Two identifiers are in play: the slug for
 * rows, pages and filing, and `config.id` for chats.
 */
import type { LoadedProject } from '@velto/shared/projects/types';
import { StyledDropdownMenuSeparator } from '@velto/ui';
import { cutName } from '@velto/shared/utils/read-name';
import { useStore } from 'jotai';
import { FolderKanban, MessagesSquare, Pencil, Plus, Trash2 } from 'lucide-react';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { createEntitySelection } from '../../atoms/entities/entity-selection.ts';
import { projectDeletionAtom, projectNamingAtom, scopedProjectIdAtom } from '../../atoms/shell.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useProjectFolders, useProjects } from '../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import type { NavigatorProps } from '../../lib/navigation/page-id.ts';
import { EntityPanel } from '../entities/EntityPanel.tsx';
import type { FolderStore } from '../entities/use-entity-folder-groups.tsx';
import { AddButton, ListPlaceholder } from '../panel/list-parts.tsx';
import { MenuEntry } from '../ui/menu-entry.tsx';

/**
 * Created once for the module, so the selection isn't lost when the panel unmounts.
 */
const projectSelection = createEntitySelection();

/**
 * Row ids, folder members and `selectedId` must all be slugs to match one another; `config.id`
 * would match none of them.
 */
const getId = ({ config }: LoadedProject) => config.slug;
const getName = ({ config }: LoadedProject) => config.name;
/**
 * `join` turns a missing description into an empty string, so the word "undefined" never becomes
 * searchable.
 */
const getSearchText = ({ config }: LoadedProject) => [config.name, config.description].join(' ');

/** A project names its folder itself, where other entities are listed by theirs. */
function useProjectFolderStore(workspaceId: string, projects: readonly LoadedProject[]): FolderStore {
  const { projectFolders } = useProjectFolders(workspaceId);
  const folders = useMemo(() => {
    // Collects slugs through `getId`, the same function the panel uses for its rows. A project
    // whose `folderId` names no existing folder lands in no member list and so counts as unfiled.
    const membersOf = (id: string) => projects.filter(({ config }) => config.folderId === id).map(getId);
    return projectFolders.map((folder) => ({ ...folder, memberIds: membersOf(folder.id) }));
  }, [projectFolders, projects]);
  return {
    kind: 'project',
    folders,
    create: (name) => desktopApi().createProjectFolder(workspaceId, { name }),
    rename: (id, name) => desktopApi().updateProjectFolder(workspaceId, id, { name }),
    remove: (id) => desktopApi().deleteProjectFolder(workspaceId, id),
    // The member id arrives as a slug because `getId` supplies it. A null `folderId` is passed on
    // for no folder.
    file: (slug, folderId) => desktopApi().updateProject(workspaceId, slug, { folderId }),
  };
}

export function ProjectsListPanel({ state: { details } }: NavigatorProps<'projects'>) {
  const { t } = useTranslation();
  const store = useStore();
  const { activeWorkspaceId } = useAppShellContext();
  // What remains besides the projects goes to the placeholder as `load`.
  const { projects, ...load } = useProjects(activeWorkspaceId);
  const folderStore = useProjectFolderStore(activeWorkspaceId, projects);
  // Shared by the add button and the empty list. The empty object carries no `project`, unlike the
  // value that the rename entry sets in the same atom.
  const add = { addLabel: t('projectsList.createDialogTitle'), onAdd: () => store.set(projectNamingAtom, {}) };
  // Sets the scope before navigating, so it is in place when the session list opens. The scope
  // takes `config.id`, not the slug.
  const showChats = ({ config }: LoadedProject) => {
    store.set(scopedProjectIdAtom, config.id);
    navigate(routes.view.allSessions(), { skipAutoSelect: true });
  };
  // The slug in the route comes back as `details.projectSlug`, which marks the open row.
  const open = (project: LoadedProject) => navigate(routes.view.projects(getId(project)));
  const mapItem = (project: LoadedProject) => {
    const { id, slug, name, description, colorTheme } = project.config;
    // The inline colour overrides the faint class on the icon; with no `colorTheme` the class
    // applies. A missing or empty description leaves `badges` without an element.
    return {
      icon: <FolderKanban className="text-faint size-4" style={{ color: colorTheme }} />,
      title: name,
      badges: description && <span className="truncate">{cutName(description)}</span>,
      menu: (
        <>
          <MenuEntry
            icon={Plus}
            label={t('menu.newChat')}
            onClick={() => navigate(routes.action.newSession({ project: id }))}
          />
          <MenuEntry icon={MessagesSquare} label={t('projectsList.showChats')} onClick={() => showChats(project)} />
          <MenuEntry
            icon={Pencil}
            label={t('common.rename')}
            onClick={() => store.set(projectNamingAtom, { project: { slug, name } })}
          />
          <StyledDropdownMenuSeparator />
          <MenuEntry
            icon={Trash2}
            label={t('common.delete')}
            variant="destructive"
            onClick={() => store.set(projectDeletionAtom, { id, slug, name })}
          />
        </>
      ),
    };
  };
  return (
    <EntityPanel
      placeId="projects list"
      searchable
      items={projects}
      getId={getId}
      getLabel={getName}
      getSearchText={getSearchText}
      searchPlaceholder={t('projectsList.searchPlaceholder')}
      mapItem={mapItem}
      selection={projectSelection}
      selectedId={details?.projectSlug}
      onItemClick={open}
      folderStore={folderStore}
      workspaceId={activeWorkspaceId}
      containerProps={{ 'aria-label': t('sidebar.projects'), 'data-list-role': 'projects' }}
      addSlot={<AddButton {...add} />}
      emptyState={
        <ListPlaceholder
          {...add}
          load={load}
          icon={<FolderKanban />}
          title={t('projectsList.empty')}
          description={t('projectsList.emptyDescription')}
        />
      }
    />
  );
}
