/*
 * Lays out the column of chats: a header with title, search, grouping and filter controls, and the
 * list beneath. The requested filter is first checked against what still exists, and the result
 * feeds the title, the filter entries, the grouping and the list, so that these agree. Filter and
 * grouping state is read here and handed to both the header controls and the list. The search text
 * is shared through an atom instead, which the header button sets and the list reads.
 */
import { ALL_LABELS_ID, findLabelById, flattenLabels } from '@velto/shared/labels/tree';
import { MenuChoices, IconButton } from '@velto/ui';
import { useAtomValue, useSetAtom } from 'jotai';
import { FolderPlus, Search } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SessionFilter } from '../../../shared/navigation-state.ts';
import { useHotkeyLabel } from '../../actions/registry.tsx';
import { isSessionSearchOpenAtom, sessionSearchTextAtom } from '../../atoms/sessions/session-list.ts';
import { scopedProjectIdAtom } from '../../atoms/shell.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useViews } from '../../hooks/use-workspace-entities.ts';
import { getViewName } from '../../lib/sessions/display/view-name.ts';
import { useSessionFolderEditing, useSessionPlaces } from '../chat/session-menu/use-session-places.ts';
import { BoardListToggle } from '../panel/BoardListToggle.tsx';
import { TitleMenu } from '../panel/PanelHeader.tsx';
import { CompactSessionListFilter } from './filters/CompactSessionListFilter.tsx';
import { GroupByToggle, useGroupingMode } from './filters/grouping.tsx';
import { SessionFilterMenu } from './filters/SessionFilterMenu.tsx';
import { useListFilters } from './filters/use-list-filters.tsx';
import { SessionList } from './SessionList.tsx';
import { useSessionViews, type SessionView } from './use-session-views.tsx';

/** In a narrow window, which has no sidebar, the title leads to the other views. */
function ViewTitle({ title, views }: { title: string; views: SessionView[] }) {
  const { isCompactMode } = useAppShellContext();
  const text = <span className="truncate">{title}</span>;
  // Choices go by the key of their view, and choosing one calls that view's own open. If no view
  // is active, no choice is marked.
  const menu = isCompactMode && (
    <TitleMenu title={text}>
      <MenuChoices
        value={views.find(({ isActive }) => isActive)?.key}
        choices={views.map(({ key, icon, title: label }) => ({ value: key, icon, label }))}
        onChange={(chosen) => views.find(({ key }) => key === chosen)?.open()}
      />
    </TitleMenu>
  );
  return <h2 className="flex min-w-0 font-semibold">{menu || text}</h2>;
}

/**
 * A scoped project names the list before the filter does. A label or view that is not found,
 * perhaps because it has not loaded yet, gets a general heading.
 */
function useViewTitle(filter: SessionFilter, views: SessionView[]): string {
  const { t } = useTranslation();
  const { activeWorkspaceId, labels } = useAppShellContext();
  const { viewConfigs } = useViews(activeWorkspaceId);
  const projectId = useAtomValue(scopedProjectIdAtom);
  const project = useSessionPlaces().projects.find(({ id }) => id === projectId);
  if (project) return project.name;
  if (filter.kind === 'label') return findLabelById(labels, filter.labelId)?.name ?? t('sidebar.labels');
  const view = filter.kind === 'view' && viewConfigs.find(({ id }) => id === filter.viewId);
  // The kind is tested again because view is false for other kinds but undefined for an unknown
  // id, and the two need different titles.
  if (filter.kind === 'view') return view ? getViewName(view, t) : t('sidebar.views');
  return views.find(({ isActive }) => isActive)?.title ?? t('sidebar.allSessions');
}

/**
 * Kept outside the hook so that falling back gives the same object on each render, and hooks that
 * compare the filter by reference see no change.
 */
const ALL_CHATS: SessionFilter = { kind: 'allSessions' };

/** What was deleted while it was open would show as no chats at all. An empty list may still be loading. */
function useExistingView(filter: SessionFilter): SessionFilter {
  const { activeWorkspaceId, labels, sessionStatuses } = useAppShellContext();
  const { viewConfigs } = useViews(activeWorkspaceId);
  // With no entries present nothing counts as gone; with entries a and b, c is gone and a is not.
  const isGone = (present: readonly { id: string }[], id: string) =>
    present.length > 0 && !present.some((known) => known.id === id);
  // Labels form a tree, so they are flattened before the lookup, or nested ones would seem
  // deleted. ALL_LABELS_ID and __all__ are exempt because they name no single entry. Filters of
  // other kinds pass unchanged.
  const isDeleted =
    (filter.kind === 'state' && isGone(sessionStatuses, filter.stateId)) ||
    (filter.kind === 'label' && filter.labelId !== ALL_LABELS_ID && isGone(flattenLabels(labels), filter.labelId)) ||
    (filter.kind === 'view' && filter.viewId !== '__all__' && isGone(viewConfigs, filter.viewId));
  return isDeleted ? ALL_CHATS : filter;
}

export function SessionsNavigator(props: { filter: SessionFilter }) {
  const { t } = useTranslation();
  // Code below must use this value, since props.filter may still name something deleted.
  const filter = useExistingView(props.filter);
  const { isCompactMode } = useAppShellContext();
  const isSearchOpen = useAtomValue(isSessionSearchOpenAtom);
  const setSearchText = useSetAtom(sessionSearchTextAtom);
  const { general, byStatus } = useSessionViews();
  // General views come first, so they win where the title looks for the first active one.
  const views = [...general, ...byStatus];
  const title = useViewTitle(filter, views);
  const filtering = useListFilters(filter);
  const grouping = useGroupingMode(filter);
  const folders = useSessionFolderEditing();
  const hotkey = useHotkeyLabel('app.search') ?? undefined;
  // Both components get the same filtering and grouping, so a change to those has to suit both.
  const Filter = isCompactMode ? CompactSessionListFilter : SessionFilterMenu;
  // The search button writes null to close and an empty string to open, the two values SessionList
  // tells apart. A compact window gets no toolbar because its filter sheet offers the grouping.
  return (
    <section aria-label={title} className="flex h-full flex-col">
      <header className="border-line flex h-[42px] shrink-0 items-center gap-0.5 border-b pr-2 pl-4.5">
        <div className="flex min-w-0 flex-1">
          <ViewTitle title={title} views={views} />
        </div>
        {grouping.value === 'folder' && (
          <IconButton icon={<FolderPlus />} label={t('list.newFolder')} side="bottom" onClick={folders.startCreating} />
        )}
        <BoardListToggle value="list" />
        <IconButton
          icon={<Search />}
          label={t('search.searchChats')}
          hotkey={hotkey}
          side="bottom"
          isActive={isSearchOpen}
          onClick={() => setSearchText(isSearchOpen ? null : '')}
        />
        <Filter filtering={filtering} grouping={grouping} />
      </header>
      <SessionList
        filter={filter}
        filters={filtering.filters}
        groupingMode={grouping.value}
        folderMenuOf={folders.menuOf}
        toolbar={!isCompactMode && <GroupByToggle {...grouping} />}
      />
      {folders.dialog}
    </section>
  );
}
