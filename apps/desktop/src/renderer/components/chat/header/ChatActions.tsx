/*
 * Draws the buttons at the right of a chat's header: editing the task, status, folder, info and
 * sharing. The data comes from a few fields of the chat's record, while the active workspace,
 * compact mode and the status handler come from the app shell's context. The whole is memoized
 * with a comparison of its own, which looks only at the fields listed in SHOWN_FIELDS. That list
 * also makes the type of meta, so a button can't read a field that the comparison would miss.
 */
import { IconButton } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { Folder, Info, Pencil } from 'lucide-react';
import { memo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { kanbanEditorTargetAtom } from '../../../atoms/board.ts';
import type { SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { WorkingDirectorySelector } from '../../chat-input/index.ts';
import { getState, StatusMark, useSessionStatuses, useStatusLabel } from '../../entities/statuses/session-status.tsx';
import { SessionStatusMenu } from '../../entities/statuses/SessionStatusMenu.tsx';
import { MetadataBadge } from '../../ui/entity/metadata-badge.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { SessionInfoPopover } from '../SessionInfoPopover.tsx';
import { ShareMenu } from './ShareMenu.tsx';

interface StateBadgeProps {
  currentSessionStatus?: string;
  onSessionStatusChange: (statusId: string) => void;
}

/** A chat's status, with the menu that changes it. A status that the workspace lacks is not shown as another. */
export function StateBadgeFromStatus({ currentSessionStatus, onSessionStatusChange }: StateBadgeProps) {
  const states = useSessionStatuses();
  const { t } = useTranslation();
  const labelOf = useStatusLabel();
  const [isOpen, setOpen] = useState(false);
  const state = getState(currentSessionStatus || 'todo', states);
  if (!state) return null;
  // The menu is closed here because choosing an entry changes the controlled state only through
  // this function.
  const choose = (statusId: string) => {
    setOpen(false);
    onSessionStatusChange(statusId);
  };
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger>
        <MetadataBadge
          label={labelOf(state)}
          aria-label={`${t('status.change')}: ${labelOf(state)}`}
          icon={<StatusMark status={state} />}
          badgeColor={state.resolvedColor}
          isActive={isOpen}
          shadow="none"
          className="h-7"
          interactive
          showChevron
        />
      </PopoverTrigger>
      <PopoverContent aria-label={t('status.change')} align="end" className="w-auto p-0">
        <SessionStatusMenu states={states} activeState={state.id} onSelect={choose} />
      </PopoverContent>
    </Popover>
  );
}

/** Opens the chat's title and its files. */
export function FilesPopoverButton({ sessionId }: { sessionId?: string }) {
  // The hook comes before the early return, since React needs the same hooks in the same order on
  // every render.
  const { t } = useTranslation();
  if (!sessionId) return null;
  const trigger = <IconButton icon={<Info />} label={t('chat.sessionInfo')} side="bottom" />;
  return <SessionInfoPopover sessionId={sessionId} side="bottom" trigger={trigger} />;
}

/**
 * To show another field of the record, add it here: this widens the type of meta and makes a
 * change of that field redraw the header.
 */
const SHOWN_FIELDS = ['id', 'workingDirectory', 'taskSlug', 'parentSessionId', 'sessionStatus', 'sharedUrl'] as const;

interface ChatActionsProps {
  meta: Pick<SessionMeta, (typeof SHOWN_FIELDS)[number]>;
  folderPath?: string;
  onSelectMessages: () => void;
}

function FolderButton({ meta, folderPath }: Pick<ChatActionsProps, 'meta' | 'folderPath'>) {
  const { t } = useTranslation();
  // A remote server knows the workspace by another id, under which the composer has kept no folders.
  const { activeWorkspaceId } = useAppShellContext();
  // Nobody waits for the command, so a failure is shown from here. The button keeps showing
  // meta.workingDirectory until the record itself changes.
  const change = (dir: string) =>
    void desktopApi().sessionCommand(meta.id, { type: 'updateWorkingDirectory', dir }).catch(showFailure);
  return (
    <WorkingDirectorySelector
      workspaceId={activeWorkspaceId}
      workingDirectory={meta.workingDirectory}
      sessionFolderPath={folderPath}
      onWorkingDirectoryChange={change}
      side="bottom"
      align="end"
      renderTrigger={({ open }) => (
        <IconButton icon={<Folder />} label={t('chat.workInFolder')} side="bottom" isActive={open} />
      )}
    />
  );
}

/** Every message changes the chat's record, and none of what is shown here. */
const showTheSame = (before: ChatActionsProps, after: ChatActionsProps) =>
  before.folderPath === after.folderPath &&
  before.onSelectMessages === after.onSelectMessages &&
  SHOWN_FIELDS.every((field) => before.meta[field] === after.meta[field]);

/** The right side of a chat's header. */
export const ChatActions = memo(function ChatActions({ meta, folderPath, onSelectMessages }: ChatActionsProps) {
  const { t } = useTranslation();
  // A change in this context redraws the component even when showTheSame finds its props equal, so
  // a switch to compact mode takes effect at once.
  const { isCompactMode, onSessionStatusChange } = useAppShellContext();
  const setEditorTarget = useSetAtom(kanbanEditorTargetAtom);
  const { id, taskSlug, parentSessionId, sessionStatus, sharedUrl } = meta;
  // The target is set before navigating, so that a board which is first drawn by the navigation
  // already finds the task it should open.
  const editTask = () => {
    setEditorTarget({ mode: 'edit', sessionId: id, taskSlug });
    navigate(routes.view.board());
  };
  // The wrapper has no box of its own, so the buttons are laid out as direct children of the
  // header. Compact mode leaves the info button and, for a chat that has a task and no parent, the
  // pencil. Status, folder and sharing are left out.
  return (
    <div data-beside-message className="contents">
      {taskSlug && !parentSessionId && <IconButton icon={<Pencil />} label={t('kanban.editTask')} onClick={editTask} />}
      {!isCompactMode && (
        <StateBadgeFromStatus
          currentSessionStatus={sessionStatus}
          onSessionStatusChange={(statusId) => onSessionStatusChange(id, statusId)}
        />
      )}
      {!isCompactMode && <FolderButton meta={meta} folderPath={folderPath} />}
      <FilesPopoverButton sessionId={id} />
      {!isCompactMode && <ShareMenu sessionId={id} sharedUrl={sharedUrl} onSelectMessages={onSelectMessages} />}
    </div>
  );
}, showTheSame);
