/*
 * Builds links that each stand for a filter over the chats, and marks the one whose filter is
 * current. The key of a filter ties this together: it forms the entry's default id, finds its
 * count and is compared with the key of the current place. Labels become a tree by recursion,
 * while saved views form one flat group. Menus that can delete get a callback that leaves the list
 * if it showed what was deleted.
 */
import {
  ALL_LABELS_ID,
  buildLabelTree,
  getLabelDisplayName,
  type LabelTreeNode,
  type LabelValueType,
} from '@velto/shared/labels/tree';
import { useAtomValue } from 'jotai';
import { Archive, Flag, Layers, ListFilter, Tag } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { getSessionFilterKey, type SessionFilter } from '../../../../shared/navigation-state.ts';
import { buildRouteFromNavigationState } from '../../../../shared/route-navigation.ts';
import { routes, type Route } from '../../../../shared/routes.ts';
import { viewsAtom } from '../../../atoms/entities/workspace-entities.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useNavigationState } from '../../../context/NavigationContext.tsx';
import { getViewName } from '../../../lib/sessions/display/view-name.ts';
import type { LinkItem } from '../../../lib/sidebar/sidebar-items.ts';
import { LabelIcon, LabelValueTypeIcon } from '../../entities/labels/LabelIcon.tsx';
import { StatusMark, useSessionStatuses, useStatusLabel } from '../../entities/statuses/session-status.tsx';
import { EditViewsItem, LabelsMenu, StatusesMenu, StatusMenu, ViewsMenu } from './SidebarMenu.tsx';
import { useSessionCounts } from './use-session-counts.ts';

/**
 * Makes the filter of the heading above the views, which stands for no single one of them.
 */
const ALL_VIEWS_ID = '__all__';

function ValueTypeMark({ valueType }: { valueType: LabelValueType }) {
  const { t } = useTranslation();
  return (
    <span title={t('sidebar.labelValueTypeTooltip', { valueType: t(`sidebar.labelValueType.${valueType}`) })}>
      <LabelValueTypeIcon valueType={valueType} size={10} />
    </span>
  );
}

/**
 * Searches the entry and all that lies beneath it, at any depth. The empty default ends the
 * recursion at entries without items.
 */
const holdsCurrent = ({ isActive, items = [] }: LinkItem): boolean => isActive || items.some(holdsCurrent);

/** The ways to look at the chats, below their entry: flagged, archived, by status, by label, by saved view. */
export function useChatEntries(go: (route: Route) => void): LinkItem[] {
  const { t } = useTranslation();
  const { labels } = useAppShellContext();
  const sessionStatuses = useSessionStatuses();
  const state = useNavigationState();
  const views = useAtomValue(viewsAtom);
  const counts = useSessionCounts();
  const labelOf = useStatusLabel();
  // Undefined outside the chats, so no entry counts as current there.
  const current = state.navigator === 'sessions' ? getSessionFilterKey(state.filter) : undefined;
  const isCurrent = (filter: SessionFilter) => getSessionFilterKey(filter) === current;

  // The rest is spread last so that it can replace the defaults: the headings of labels and views
  // set their own id this way, but keep the click and the active mark of their filter. A key
  // missing from the counts gives undefined, and the button then draws no number.
  const entry = (filter: SessionFilter, rest: Pick<LinkItem, 'title' | 'icon'> & Partial<LinkItem>): LinkItem => {
    const key = getSessionFilterKey(filter);
    const onClick = () => go(buildRouteFromNavigationState({ navigator: 'sessions', filter, details: null }));
    return { type: 'link', id: `nav:${key}`, isActive: isCurrent(filter), count: counts.get(key), onClick, ...rest };
  };
  /** What was deleted would go on as a list that has lost all its chats. */
  const leaveDeleted = (isShown: boolean) => () => {
    if (isShown) go(routes.view.allSessions());
  };
  // The children are built first, because whether this label's deletion affects the current list
  // depends on their active marks too.
  const labelEntry = ({ fullId, label, children }: LabelTreeNode): LinkItem => {
    const items = children.map(labelEntry);
    // A node of the tree can lack a label of its own. It then takes its name from its id and gets
    // the plain tag icon.
    const title = label?.name ?? getLabelDisplayName(labels, fullId);
    const filter = { kind: 'label', labelId: fullId } as const;
    // The labels beneath it are deleted along with it.
    const isShown = isCurrent(filter) || items.some(holdsCurrent);
    const menu = <LabelsMenu label={{ id: fullId, name: title, onDeleted: leaveDeleted(isShown) }} />;
    const icon = label ? <LabelIcon label={label} hasChildren={children.length > 0} /> : <Tag />;
    const afterTitle = label?.valueType && <ValueTypeMark valueType={label.valueType} />;
    return entry(filter, { title, icon, afterTitle, menu, items });
  };
  // These are the only entries here with a sortId, which is how the sidebar picks out the ones to
  // draw as a sortable list.
  const statusEntries = sessionStatuses.map((status) =>
    entry(
      { kind: 'state', stateId: status.id },
      {
        title: labelOf(status),
        icon: <StatusMark status={status} />,
        menu: <StatusMenu statusId={status.id} />,
        sortId: status.id,
      },
    ),
  );
  // Nothing lies beneath a view, so unlike for a label it is enough to check the view's own
  // filter.
  const viewEntries = views.map((view) => {
    const filter = { kind: 'view', viewId: view.id } as const;
    const menu = <ViewsMenu view={view} onDeleted={leaveDeleted(isCurrent(filter))} />;
    return entry(filter, { title: getViewName(view, t), icon: <ListFilter />, menu });
  });
  // Kept even without labels, as its menu is a place to add the first one. The views' heading is
  // left out when there are no views.
  const labelsEntry = entry(
    { kind: 'label', labelId: ALL_LABELS_ID },
    {
      id: 'nav:labels',
      title: t('sidebar.labels'),
      icon: <Tag />,
      menu: <LabelsMenu />,
      items: buildLabelTree(labels).map(labelEntry),
    },
  );
  const viewsEntry = entry(
    { kind: 'view', viewId: ALL_VIEWS_ID },
    { id: 'nav:views', title: t('sidebar.views'), icon: <Layers />, menu: <EditViewsItem />, items: viewEntries },
  );
  return [
    ...statusEntries,
    entry({ kind: 'flagged' }, { title: t('sidebar.flagged'), icon: <Flag />, menu: <StatusesMenu /> }),
    entry({ kind: 'archived' }, { title: t('sidebar.archived'), icon: <Archive /> }),
    labelsEntry,
    ...(views.length > 0 ? [viewsEntry] : []),
  ];
}
