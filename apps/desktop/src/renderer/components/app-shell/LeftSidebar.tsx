/*
 * Draws the main navigation: workspace switcher, the button for a new chat, three fixed views and
 * one row per session status. What is active is derived from the navigation state: the filter on
 * screen and the filter of a row are both turned into a key, and equal keys mark the row. A click
 * only navigates, and the mark follows from the new state. The numbers beside the statuses come
 * from the session metadata.
 */
import { cn, Hint } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { Archive, Flag, MessagesSquare, Plus, type LucideIcon } from 'lucide-react';
import { useMemo, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { getSessionFilterKey, type SessionFilter } from '../../../shared/navigation-state.ts';
import { routes } from '../../../shared/routes.ts';
import { useHotkeyLabel } from '../../actions/registry.tsx';
import { sessionMetaMapAtom, type SessionMeta } from '../../atoms/sessions.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useNavigation } from '../../context/NavigationContext.tsx';
import { matchesSessionFilter } from '../../lib/session-filter.ts';
import { useStatusLabel } from './SessionMenu.tsx';
import { StatusGlyph } from './StatusGlyph.tsx';
import { WorkspaceSwitcher } from './WorkspaceSwitcher.tsx';

interface SidebarButtonProps {
  icon: ReactNode;
  title: string;
  /**
   * Zero and undefined both show no number.
   */
  count?: number;
  isActive: boolean;
  onClick: () => void;
}

/**
 * The active row is marked with aria-current as well as by its colour, so that screen readers know
 * it too. A long title is cut short, while icon and count keep their width.
 */
function SidebarButton({ icon, title, count, isActive, onClick }: SidebarButtonProps) {
  return (
    <button
      type="button"
      aria-current={isActive ? 'page' : undefined}
      className={cn(
        'flex h-[30px] w-full items-center gap-2.5 rounded-md px-2.5 text-left',
        isActive ? 'bg-fill-3 font-medium' : 'text-muted hover:bg-fill-2',
      )}
      onClick={onClick}
    >
      <span className="flex size-4 shrink-0 items-center justify-center">{icon}</span>
      <span className="min-w-0 flex-1 truncate">{title}</span>
      {count ? <span className="text-faint tabular text-sm font-normal">{count}</span> : null}
    </button>
  );
}

/**
 * Makes the element from the component, so that the fixed views share one size and stroke.
 */
const icon = (Icon: LucideIcon) => <Icon className="size-4" strokeWidth={1.75} />;

/** How many sessions each status has, in one pass over the list. */
function countByStatus(sessions: ReadonlyMap<string, SessionMeta>): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const session of sessions.values()) {
    // Only what the view of all sessions would match is counted, by the same filter function.
    if (!matchesSessionFilter(session, { kind: 'allSessions' })) continue;
    const status = session.sessionStatus || 'todo';
    counts.set(status, (counts.get(status) ?? 0) + 1);
  }
  return counts;
}

/**
 * Rows come from the workspace's statuses and not from the counts, so a status without sessions
 * keeps its row, just without a number. With no statuses the heading goes as well.
 */
export function LeftSidebar({ onNewChat }: { onNewChat: () => void }) {
  const { t } = useTranslation();
  const { sessionStatuses } = useAppShellContext();
  const { navigate, navigationState } = useNavigation();
  const metas = useAtomValue(sessionMetaMapAtom);
  const labelOf = useStatusLabel();
  // The pass over the sessions is repeated when the map changes, not when the user goes from view
  // to view.
  const counts = useMemo(() => countByStatus(metas), [metas]);
  // Other navigators have no session filter to compare with.
  const current = navigationState.navigator === 'sessions' ? getSessionFilterKey(navigationState.filter) : '';
  // Gives the two props that depend on the destination, to be spread into a row. Filter and route
  // must name the same view: the filter decides the mark, the route decides where a click goes,
  // and nothing else ties them together.
  const entry = (filter: SessionFilter, route: string) => ({
    isActive: getSessionFilterKey(filter) === current,
    onClick: () => navigate(route),
  });
  return (
    <nav
      aria-label={t('sidebar.mainNavigation')}
      data-focus-zone="sidebar"
      className="flex h-full flex-col gap-3 px-2.5 pb-3"
    >
      <WorkspaceSwitcher />
      <Hint label={t('menu.newChat')} hotkey={useHotkeyLabel('app.newChat') ?? undefined} side="right">
        <button
          type="button"
          className="bg-paper ring-line-strong hover:bg-fill-1 flex h-[34px] items-center gap-2 rounded-md px-2.5 font-medium shadow-xs ring-1 ring-inset"
          onClick={onNewChat}
        >
          <Plus className="size-4" />
          {t('menu.newChat')}
        </button>
      </Hint>
      <div className="flex flex-col gap-px">
        <SidebarButton
          icon={icon(MessagesSquare)}
          title={t('sidebar.allSessions')}
          {...entry({ kind: 'allSessions' }, routes.view.allSessions())}
        />
        <SidebarButton
          icon={icon(Flag)}
          title={t('sidebar.flagged')}
          {...entry({ kind: 'flagged' }, routes.view.flagged())}
        />
        <SidebarButton
          icon={icon(Archive)}
          title={t('sidebar.archived')}
          {...entry({ kind: 'archived' }, routes.view.archived())}
        />
      </div>
      {sessionStatuses.length > 0 && (
        <div className="flex min-h-0 flex-col gap-px overflow-y-auto">
          <h2 className="text-faint px-2.5 pb-1 text-xs font-medium select-none">{t('sidebar.status')}</h2>
          {sessionStatuses.map((status) => (
            <SidebarButton
              key={status.id}
              icon={<StatusGlyph statusId={status.id} status={status} />}
              title={labelOf(status)}
              count={counts.get(status.id)}
              {...entry({ kind: 'state', stateId: status.id }, routes.view.state(status.id))}
            />
          ))}
        </div>
      )}
    </nav>
  );
}
