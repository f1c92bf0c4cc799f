/*
 * Decides by what the chat list is grouped and draws the toggle for it. The chosen mode sits in
 * one shared atom, while the current view decides which modes are on offer. Both the hook and the
 * toggle go through the same offer, so a mode that a view hides is also not in effect there.
 */
import { cn } from '@velto/ui';
import { useAtom } from 'jotai';
import { Calendar, Folder, FolderKanban, Inbox, MailOpen } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SessionFilter } from '../../../../shared/navigation-state.ts';
import { chatGroupingModeAtom, type ChatGroupingMode } from '../../../atoms/sessions/session-list.ts';

const GROUPINGS = [
  { mode: 'folder', icon: Folder, label: 'sidebar.groupByFolder' },
  { mode: 'date', icon: Calendar, label: 'sidebar.groupByDate' },
  { mode: 'status', icon: Inbox, label: 'sidebar.groupByStatus' },
  { mode: 'unread', icon: MailOpen, label: 'sidebar.groupByUnread' },
  { mode: 'project', icon: FolderKanban, label: 'sidebar.groupByProject' },
] as const;

export interface Grouping {
  value: ChatGroupingMode;
  onChange: (mode: ChatGroupingMode) => void;
  /**
   * Left out, it counts as true, so folders are offered unless a view turns them off.
   */
  showFolder?: boolean;
  /** The list shows the chats of one status. */
  isStateSubView?: boolean;
}

export const offeredGroupings = ({ showFolder = true }: Grouping) =>
  GROUPINGS.filter(({ mode }) => showFolder || mode !== 'folder');

/** Folders belong to the view of all chats; the other views go by date then. */
export function useGroupingMode(filter: SessionFilter): Grouping {
  const [stored, onChange] = useAtom(chatGroupingModeAtom);
  const grouping = {
    value: stored,
    onChange,
    showFolder: filter.kind === 'allSessions',
    isStateSubView: filter.kind === 'state',
  };
  // The fallback is computed and not stored. With "folder" stored, a status view groups by date,
  // and going back to all chats groups by folder again. "date" is a sure fallback because the
  // offer drops nothing but "folder".
  return offeredGroupings(grouping).some(({ mode }) => mode === stored) ? grouping : { ...grouping, value: 'date' };
}

/**
 * While "project" is in effect no button here is pressed, since that mode is left out of the row.
 */
export function GroupByToggle(grouping: Grouping) {
  const { t } = useTranslation();
  // Projects are chosen in the filter menu, for want of room.
  const offered = offeredGroupings(grouping).filter(({ mode }) => mode !== 'project');
  return (
    <div
      role="group"
      aria-label={t('sidebar.group')}
      className="bg-fill-2 mt-2 mr-2.5 ml-2 flex shrink-0 rounded-md p-0.5"
    >
      {offered.map(({ mode, label }) => (
        <button
          key={mode}
          type="button"
          aria-pressed={mode === grouping.value}
          className={cn(
            'h-6 flex-auto truncate rounded-sm px-1 text-sm',
            mode === grouping.value ? 'bg-popover font-medium shadow-xs' : 'text-muted hover:text-foreground',
          )}
          onClick={() => grouping.onChange(mode)}
        >
          {t(label)}
        </button>
      ))}
    </div>
  );
}
