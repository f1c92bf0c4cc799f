/*
 * Shows a project found by its slug, with tabs for its chats, files and settings. The project
 * record comes from the workspace's project list and is passed down to the tabs, so they follow
 * changes to it. Chats are picked from the shared session map by project id. Deleting is only
 * requested here, through an atom.
 */
import { useAtomValue, useSetAtom } from 'jotai';
import { FolderKanban, Plus, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { newestFirst, sessionMetaMapAtom } from '../../atoms/sessions/sessions.ts';
import { projectDeletionAtom } from '../../atoms/shell.ts';
import { Info_Page, Info_Section } from '../../components/info/index.ts';
import { Button } from '../../components/ui/button.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../components/ui/display/tabs.tsx';
import { VirtualList } from '../../components/ui/lists/virtual-list.tsx';
import { MenuEntry } from '../../components/ui/menu-entry.tsx';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useProjects } from '../../hooks/use-workspace-entities.ts';
import { formatRelativeTime } from '../../lib/dates.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import { getSessionTitle } from '../../lib/sessions/session-title.ts';
import { ProjectAssets } from './ProjectAssets.tsx';
import { ProjectSettings } from './ProjectSettings.tsx';

/**
 * Defined outside the component so that the list gets the same function on each render.
 */
const getId = ({ id }: { id: string }) => id;

/**
 * Takes the project's id and not its slug, because that is what the chats refer to.
 */
function ProjectChats({ projectId }: { projectId: string }) {
  const { t } = useTranslation();
  // Hidden chats are left out even if they belong to the project. The values are copied into an
  // array first, so filtering and sorting leave the shared map as it is.
  const chats = [...useAtomValue(sessionMetaMapAtom).values()]
    .filter((chat) => chat.projectId === projectId && !chat.hidden)
    .toSorted(newestFirst);
  // Creates nothing itself: the project id travels in the route of the new-chat action.
  const start = (
    <Button variant="ghost" size="sm" onClick={() => navigate(routes.action.newSession({ project: projectId }))}>
      <Plus />
      {t('menu.newChat')}
    </Button>
  );
  // The estimated size of 40 matches the rows' h-10, which is 2.5rem or 40 pixels at the usual
  // root size of 16; change both together. With no chats the text is shown above an empty list.
  return (
    <Info_Section title={t('sidebar.chats')} actions={start}>
      {chats.length === 0 && <p className="text-muted p-6 text-center">{t('projectInfo.noChats')}</p>}
      <VirtualList
        items={chats}
        getKey={getId}
        estimateSize={40}
        className="max-h-[60vh]"
        renderItem={(chat) => (
          <button
            type="button"
            className="hover:bg-fill-1 flex h-10 w-full items-center gap-3 px-4 text-left -outline-offset-2"
            onClick={() => navigate(routes.view.allSessions(chat.id))}
          >
            <span className="flex-1 truncate">{getSessionTitle(chat)}</span>
            <span className="text-faint text-sm">{formatRelativeTime(chat.lastMessageAt)}</span>
          </button>
        )}
      />
    </Info_Section>
  );
}

export function ProjectInfoPage({ projectSlug }: { projectSlug: string }) {
  const { t } = useTranslation();
  const { activeWorkspaceId: workspaceId } = useAppShellContext();
  const { projects, isLoading, error } = useProjects(workspaceId);
  const requestDeletion = useSetAtom(projectDeletionAtom);
  // Searched on each render, so a project that vanishes from the list, or whose slug changes,
  // turns this page into the not-found one.
  const project = projects.find(({ config }) => config.slug === projectSlug);
  // Comes after the hooks, which React needs in the same order on each render, and before the
  // config is read. Until a project is found the header shows the slug from the route in place of
  // a name.
  if (!project) {
    return (
      <Info_Page loading={isLoading} error={error} empty={t('projectInfo.notFound')}>
        <Info_Page.Header title={projectSlug} />
      </Info_Page>
    );
  }
  const { id, slug, name, description, colorTheme } = project.config;
  // Only sets the atom with what identifies the project; nothing is deleted at this point.
  const menu = (
    <MenuEntry
      icon={Trash2}
      label={t('common.delete')}
      variant="destructive"
      onClick={() => requestDeletion({ id, slug, name })}
    />
  );
  // An inline colour wins over the muted class of the icon. If the project has no colour the style
  // is undefined and the class applies. Loading and error are not passed on, as there is already a
  // project to show.
  return (
    <Info_Page>
      <Info_Page.Header title={name} titleMenu={menu} />
      <Info_Page.Content>
        <Info_Page.Hero
          avatar={<FolderKanban className="text-muted size-full p-1.5" style={{ color: colorTheme }} />}
          title={name}
          tagline={description}
        />
        <Tabs defaultValue="sessions" className="space-y-5">
          <TabsList>
            <TabsTrigger value="sessions">{t('sidebar.chats')}</TabsTrigger>
            <TabsTrigger value="assets">{t('sidebar.files')}</TabsTrigger>
            <TabsTrigger value="settings">{t('sidebar.settings')}</TabsTrigger>
          </TabsList>
          <TabsContent value="sessions">
            <ProjectChats projectId={id} />
          </TabsContent>
          <TabsContent value="assets">
            <ProjectAssets workspaceId={workspaceId} project={project} />
          </TabsContent>
          {/* Kept, or a text whose saving failed would go with the tab. */}
          <TabsContent value="settings" keepMounted>
            <ProjectSettings workspaceId={workspaceId} project={project} />
          </TabsContent>
        </Tabs>
      </Info_Page.Content>
    </Info_Page>
  );
}
