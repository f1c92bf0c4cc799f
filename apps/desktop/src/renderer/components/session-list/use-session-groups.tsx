/*
 * Turns the stored sessions into the groups and rows that the chat list draws. Sessions are sorted
 * and tested against the view's filters first; then a query sends them through ranking, while
 * without one they are grouped by the chosen mode, with archived chats in a group at the end.
 * Folded groups keep their header and count but give up their rows. The fold state lives in an
 * atom chosen by workspace, filter and grouping mode, and the returned `folding` callbacks write
 * to it.
 */
import type { LoadedFolder } from '@velto/shared/folders/types';
import { useAtom, useAtomValue } from 'jotai';
import { Folder } from 'lucide-react';
import { useEffect, useMemo, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { SessionFilter } from '../../../shared/navigation-state.ts';
import { collapsedGroupsAtomFamily, type ChatGroupingMode } from '../../atoms/sessions/session-list.ts';
import { newestFirst, sessionMetaMapAtom, type SessionMeta } from '../../atoms/sessions/sessions.ts';
import { scopedProjectIdAtom } from '../../atoms/shell.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useDayName } from '../../hooks/use-age.ts';
import { useViews } from '../../hooks/use-workspace-entities.ts';
import { searchLog } from '../../lib/diagnostics/logger.ts';
import { buildCollapsedGroupsScopeSuffix } from '../../lib/sessions/display/collapse-scope.ts';
import { createSessionTest, type ListFilters } from '../../lib/sessions/session-filter.ts';
import { toggled } from '../../lib/toggled.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { useSessionPlaces } from '../chat/session-menu/use-session-places.ts';
import { getState, StatusMark, useSessionStatuses, useStatusLabel } from '../entities/statuses/session-status.tsx';
import type { EntityListGroup } from '../ui/entity/entity-list.tsx';
import { ARCHIVED_GROUP, groupSessions, type SessionGroup } from './session-groups.ts';
import { rankSessions, type ContentHits } from './session-ranking.ts';

type Group = EntityListGroup<SessionMeta>;

/**
 * `total` can exceed `rows.length`: ranking cuts its results, and folded groups contribute no
 * rows.
 */
interface Found {
  groups: Group[];
  rows: SessionMeta[];
  total: number;
}

export interface SessionListSettings {
  filter: SessionFilter;
  filters: ListFilters;
  groupingMode: ChatGroupingMode;
  folderMenuOf: (folder: LoadedFolder) => ReactNode;
}

/** Faster than `flatMap`, which takes the rows one by one. */
const rowsOf = (groups: Group[]) => ([] as SessionMeta[]).concat(...groups.map(({ items }) => items));

/** A component, since of hundreds of days only those in view are worth putting into words. */
const DayLabel = ({ day }: { day: string }) => useDayName(Date.parse(day));

/** The ids that order the groups, and the header of each. */
function useGroupHeaders({ groupingMode: mode, folderMenuOf }: SessionListSettings) {
  const { t } = useTranslation();
  const statuses = useSessionStatuses();
  const labelOf = useStatusLabel();
  const { projects, folders } = useSessionPlaces();
  // `ids` and `headerOf` keep their identity until an input changes. The memo in
  // `useSessionGroups` depends on both, so a fresh object at each render would group the whole
  // list again.
  return useMemo(() => {
    const headers: Record<ChatGroupingMode, (group: SessionGroup) => Omit<Group, 'key' | 'items'>> = {
      date: ({ id }) => ({ label: <DayLabel day={id} /> }),
      unread: ({ id }) => ({
        label: t(id === 'yes' ? 'sidebar.groupByUnread' : 'sessionList.read'),
        alwaysShowCount: true,
      }),
      status: ({ id }) => {
        // A session may carry a status that the workspace's list lacks; its group then shows the
        // bare id as its label.
        const status = getState(id, statuses);
        return { label: status ? labelOf(status) : id, icon: <StatusMark status={status} />, alwaysShowCount: true };
      },
      project: ({ id }) => ({
        label: projects.find((project) => project.id === id)?.name ?? t('sessionMenu.noProject'),
        plainCase: true,
        alwaysShowCount: true,
      }),
      folder: ({ id, sessions }) => {
        const folder = folders.find((candidate) => candidate.id === id);
        // The ids come from these same folders, so the one without a match is the place outside
        // them. It still takes drops, under the `NO_PLACE` id.
        if (!folder) return { label: t('sessionMenu.noFolder'), dropId: id };
        // Folders are kept without sessions as drop targets, so zero gets a text of its own
        // instead of a number.
        const countLabel = sessions.length > 0 ? String(sessions.length) : t('list.emptyFolder');
        const icon = <Folder className="size-3.5 shrink-0" color={folder.color ?? undefined} />;
        return { label: folder.name, icon, countLabel, container: true, dropId: id, headerMenu: folderMenuOf(folder) };
      },
    };
    // Days and the unread split need no ids from here: `groupSessions` takes days in the order of
    // the sorted sessions and puts unread first itself.
    const ordering: Record<ChatGroupingMode, readonly { id: string }[]> = {
      date: [],
      unread: [],
      status: statuses,
      project: projects,
      folder: folders,
    };
    return { ids: ordering[mode].map(({ id }) => id), headerOf: headers[mode] };
  }, [mode, statuses, projects, folders, folderMenuOf, labelOf, t]);
}

function useFittingSessions({ filter, filters }: SessionListSettings) {
  const { activeWorkspaceId, labels } = useAppShellContext();
  const { evaluateSession } = useViews(activeWorkspaceId);
  const projectId = useAtomValue(scopedProjectIdAtom);
  const metas = useAtomValue(sessionMetaMapAtom);
  // Sorting once here is what grouping and ranking build on: days follow the order of the
  // sessions, and equal search scores keep it. Hidden sessions are dropped before either sees
  // them.
  const all = useMemo(() => [...metas.values()].filter(({ hidden }) => !hidden).toSorted(newestFirst), [metas]);
  const fits = useMemo(
    () => createSessionTest(filter, { filters, projectId, labelConfigs: labels, evaluateViews: evaluateSession }),
    [filter, filters, labels, evaluateSession, projectId],
  );
  return { all, fits };
}

function useCollapsedGroups({ filter, groupingMode }: SessionListSettings) {
  const { activeWorkspaceId: workspaceId } = useAppShellContext();
  const scope = buildCollapsedGroupsScopeSuffix({ workspaceId, currentFilter: filter, groupingMode });
  const [keys, setKeys] = useAtom(collapsedGroupsAtomFamily(scope));
  // An empty array is a stored choice and folds nothing. Only a value that is no array, as before
  // the first choice, falls back to a folded archive.
  return [useMemo(() => new Set(Array.isArray(keys) ? keys : [ARCHIVED_GROUP]), [keys]), setKeys] as const;
}

/** Once for each answer: the list is grouped again whenever any chat changes. */
function useGroupingLog({ filter, filters }: SessionListSettings, query: string, hits: ContentHits, found: Found) {
  const latest = useLatest(found);
  useEffect(() => {
    const { groups, rows, total } = latest();
    if (!query || total === 0) return;
    searchLog.info('search:grouping', { searchQuery: query, currentFilter: filter, filters, itemCount: total });
    const othersCount = groups.find(({ key }) => key === 'others')?.items.length ?? 0;
    // With 130 matches and a limit of 100, `rows` holds 100 and `exceeded` is true.
    const exceeded = total > rows.length;
    searchLog.info('search:grouping:result', { matchingCount: rows.length - othersCount, othersCount, exceeded });
  }, [filter, filters, query, hits, latest]);
}

/** What the list draws. `rows` is the drawn order, so a range never holds a row that lies elsewhere. */
export function useSessionGroups(settings: SessionListSettings, { query, hits }: { query: string; hits: ContentHits }) {
  const { t } = useTranslation();
  const { groupingMode } = settings;
  const isArchive = settings.filter.kind === 'archived';
  const { all, fits } = useFittingSessions(settings);
  const { ids, headerOf } = useGroupHeaders(settings);
  const [collapsed, setCollapsed] = useCollapsedGroups(settings);

  const content = useMemo(() => {
    // `isArchived` may be missing, and `Boolean` makes that equal to false. In the archive view
    // the test turns round and lists only archived chats.
    const isListed = (session: SessionMeta) => Boolean(session.isArchived) === isArchive;
    if (query) {
      // Ranking gets all sessions, not just the fitting ones, so chats outside the view can still
      // turn up under "others".
      const { matching, others, total } = rankSessions(
        all,
        query,
        hits,
        (session) => isListed(session) && fits(session),
      );
      const split: Group[] = [
        { key: 'matching', label: t('search.inThisView'), items: matching },
        { key: 'others', label: t('search.otherChats'), items: others },
      ];
      // Headers are needed only when there is something to set apart. With no other chats `groups`
      // is empty and `rows` alone carries the result; with other chats but no match in the view,
      // just the "others" group remains.
      return {
        groups: others.length > 0 ? split.filter(({ items }) => items.length > 0) : [],
        rows: [...matching, ...others],
        total,
      };
    }
    const fitting = all.filter(fits);
    // A folded group of 12 sessions gets no items and a `collapsedCount` of 12, so its header can
    // still tell the number.
    const fold = (key: string, sessions: SessionMeta[]) => ({
      key,
      collapsible: true,
      items: collapsed.has(key) ? [] : sessions,
      collapsedCount: sessions.length,
    });
    const groups = groupSessions(fitting.filter(isListed), groupingMode, ids).map((group): Group => ({
      ...headerOf(group),
      ...fold(group.key, group.sessions),
    }));
    // The archive view already lists these chats in its normal groups, so a further group would
    // show them twice.
    const archived = isArchive ? [] : fitting.filter((session) => session.isArchived);
    if (archived.length > 0) groups.push({ label: t('sidebar.archived'), ...fold(ARCHIVED_GROUP, archived) });
    return { groups, rows: rowsOf(groups), total: fitting.length };
  }, [all, fits, isArchive, query, hits, groupingMode, ids, headerOf, collapsed, t]);

  useGroupingLog(settings, query, hits, content);

  const folding = {
    collapsedGroups: collapsed,
    // Starts from the set in use, not the stored value, so the archive's default fold is carried
    // into the first stored choice.
    onToggleCollapse: (key: string) => setCollapsed(toggled(collapsed, key)),
    // The archive is named even when no such group is drawn, so it stays folded when one appears.
    // When it is drawn, its key occurs twice, which the set absorbs.
    onCollapseAll: () => setCollapsed([ARCHIVED_GROUP, ...content.groups.map(({ key }) => key)]),
    onExpandAll: () => setCollapsed([]),
  };
  return { ...content, folding };
}
