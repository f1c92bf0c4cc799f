/*
 * Draws the list of a workspace's sources, narrowed to one type if the route carries a filter.
 * Above it stand a banner for the first listed source that waits for the user and a notice of
 * faulty source files. The filter's type runs through all of it: it picks the items, goes to the
 * add dialog and is kept in the route when a row is clicked. Rename, delete and the other menu
 * actions come from `useResourceActions`, whose `dialog` is drawn after the list.
 */
import type { LoadedSource } from '@velto/shared/sources/types';
import { Plug } from 'lucide-react';
import { useEffect, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { sourceSelection } from '../../atoms/entities/entity-selection.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useAnswer } from '../../hooks/use-answer.ts';
import { useSources } from '../../hooks/use-workspace-entities.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { navigate, routes } from '../../lib/navigate.ts';
import type { NavigatorProps } from '../../lib/navigation/page-id.ts';
import { SourceAvatar } from '../entities/avatars/SourceAvatar.tsx';
import { EntityPanel } from '../entities/EntityPanel.tsx';
import { AddButton, ListPlaceholder, ProblemsNotice } from '../panel/list-parts.tsx';
import { EntityListBadge } from '../ui/entity/entity-list-badge.tsx';
import { SourceMenu } from './ResourceMenus.tsx';
import { SetupAuthBanner } from './SetupAuthBanner.tsx';
import { findWaitingSource, getBrowserSignIn } from './source-sign-in.ts';
import { useResourceActions } from './use-resource-actions.tsx';

/** Says what is wrong with the files of sources, which would otherwise just be missing or not work. */
function SourceProblems({ workspaceId }: { workspaceId: string }) {
  const { t } = useTranslation();
  // The list below tells of a workspace that can't be read.
  const { value: problems = [], reload } = useAnswer(() => desktopApi().getSourceProblems(workspaceId));
  // What `onSourcesChanged` returns becomes the effect's cleanup, which React runs before it
  // subscribes a new `reload` and when the notice goes away.
  useEffect(() => desktopApi().onSourcesChanged(reload), [reload]);
  return <ProblemsNotice title={t('sourcesList.faultySettings')} problems={problems} />;
}

const getId = ({ config }: LoadedSource) => config.slug;
const getName = ({ config }: LoadedSource) => config.name;
/**
 * A source can also be found by its provider and tagline. `join` turns missing ones into empty
 * text.
 */
const getSearchText = ({ config }: LoadedSource) =>
  [config.name, config.slug, config.provider, config.tagline].join(' ');

export function SourcesListPanel({ state: { details, filter } }: NavigatorProps<'sources'>) {
  const { t } = useTranslation();
  const { activeWorkspaceId, openAddSource } = useAppShellContext();
  const { sources, ...load } = useSources(activeWorkspaceId);
  const type = filter?.sourceType;
  // Without a type every source passes.
  const items = useMemo(() => sources.filter(({ config }) => !type || config.type === type), [sources, type]);
  const { actionsOf, dialog } = useResourceActions('source');
  const add = {
    onBrowseCatalog: () => navigate(routes.view.sourcesCatalog()),
    addLabel: t('sidebarMenu.addSource'),
    // Wrapped in a function so that the type is passed and not the click event. In an unfiltered
    // list the type is undefined.
    onAdd: () => openAddSource(type),
  };
  // Looks through the filtered items, so under the filter "browser" a waiting source of another
  // type raises no banner.
  const waiting = findWaitingSource(items);
  const mapItem = (source: LoadedSource) => {
    const { slug, name, tagline } = source.config;
    // The badge's text key is built from the type, so each source type needs an entry under
    // `sourcesList.type`. `getBrowserSignIn` gives undefined for a source that isn't of the type
    // "browser", which leaves `onSignIn` unset.
    return {
      icon: <SourceAvatar source={source} size="sm" showStatus />,
      title: name,
      badges: (
        <>
          <EntityListBadge colorClass="bg-fill-2">{t(`sourcesList.type.${source.config.type}`)}</EntityListBadge>
          <span className="truncate">{tagline}</span>
        </>
      ),
      // A built-in source has no folder, so there is nothing to change.
      menu: !source.isBuiltin && (
        <SourceMenu
          {...actionsOf({ slug, name, folderPath: source.folderPath })}
          onSignIn={getBrowserSignIn(activeWorkspaceId, source)}
          signedIn={source.config.connectionStatus === 'connected'}
        />
      ),
    };
  };
  // The key makes React mount a new notice for each workspace, so the problems of the previous one
  // can't linger while the new answer is on its way.
  return (
    <>
      {waiting && <SetupAuthBanner {...waiting} />}
      {activeWorkspaceId && <SourceProblems key={activeWorkspaceId} workspaceId={activeWorkspaceId} />}
      <EntityPanel
        placeId="sources list"
        searchable
        items={items}
        getId={getId}
        getLabel={getName}
        getSearchText={getSearchText}
        searchPlaceholder={t('sourcesList.searchPlaceholder')}
        mapItem={mapItem}
        selection={sourceSelection}
        selectedId={details?.type === 'source' ? details.sourceSlug : undefined}
        onItemClick={(source) => navigate(routes.view.sources({ type, sourceSlug: getId(source) }))}
        folderKind="source"
        workspaceId={activeWorkspaceId}
        containerProps={{ 'aria-label': t('sidebar.sources'), 'data-list-role': 'sources' }}
        addSlot={<AddButton {...add} />}
        emptyState={
          <ListPlaceholder
            {...add}
            load={load}
            docKey="sources"
            icon={<Plug />}
            title={t('sourcesList.empty')}
            description={t('sourcesList.emptyDescription')}
          />
        }
      />
      {dialog}
    </>
  );
}
