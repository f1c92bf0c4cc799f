/*
 * Builds the entries that lead to the different views of the sessions: three fixed ones and one
 * for each status of the workspace. Each entry joins an icon and a title with a key, an active
 * flag and a function that opens it. Which entry is active follows from the navigation state, so
 * nothing is stored here.
 */
import { useSetAtom } from 'jotai';
import { Archive, Flag, MessagesSquare, type LucideIcon } from 'lucide-react';
import { type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { getSessionFilterKey, type SessionFilter } from '../../../shared/navigation-state.ts';
import { routes } from '../../../shared/routes.ts';
import { scopedProjectIdAtom } from '../../atoms/shell.ts';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { useNavigation } from '../../context/NavigationContext.tsx';
import { useStatusLabel } from '../entities/statuses/session-status.tsx';
import { StatusGlyph } from '../entities/statuses/StatusGlyph.tsx';

/** One way to look at the sessions: all of them, the flagged ones, those of a status. */
export interface SessionView {
  key: string;
  icon: ReactNode;
  title: string;
  isActive: boolean;
  open: () => void;
}

const icon = (Icon: LucideIcon) => <Icon className="size-4" strokeWidth={1.75} />;

export function useSessionViews(): { general: SessionView[]; byStatus: SessionView[] } {
  const { t } = useTranslation();
  const { sessionStatuses } = useAppShellContext();
  const { navigate, navigationState } = useNavigation();
  const scopeToProject = useSetAtom(scopedProjectIdAtom);
  const labelOf = useStatusLabel();
  // Other navigators have no session filter to compare, so an empty key takes its place.
  const current = navigationState.navigator === 'sessions' ? getSessionFilterKey(navigationState.filter) : '';
  // Both sides of the comparison get their key from `getSessionFilterKey`, so a status view is
  // active only when its `stateId` matches too.
  const view = (filter: SessionFilter, route: string) => {
    const key = getSessionFilterKey(filter);
    const open = () => {
      // The session list also narrows by this project, so without the reset "all sessions" would
      // still show only those of the last one.
      scopeToProject(null);
      navigate(route);
    };
    return { key, isActive: key === current, open };
  };
  return {
    general: [
      {
        icon: icon(MessagesSquare),
        title: t('sidebar.allSessions'),
        ...view({ kind: 'allSessions' }, routes.view.allSessions()),
      },
      { icon: icon(Flag), title: t('sidebar.flagged'), ...view({ kind: 'flagged' }, routes.view.flagged()) },
      { icon: icon(Archive), title: t('sidebar.archived'), ...view({ kind: 'archived' }, routes.view.archived()) },
    ],
    byStatus: sessionStatuses.map((status) => ({
      icon: <StatusGlyph statusId={status.id} status={status} />,
      title: labelOf(status),
      ...view({ kind: 'state', stateId: status.id }, routes.view.state(status.id)),
    })),
  };
}
