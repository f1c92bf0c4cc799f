/*
 * Draws one workspace of a list from a WorkspaceChoice: a label with picture, name and state
 * marks, and buttons to remove it or open it in another window. Neither component keeps state;
 * what a press does comes ready made in the choice, and the owner of the list passes onDone to
 * learn that a button was used.
 */
import { cn, IconButton } from '@velto/ui';
import { AppWindow, Check, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { RemoteMark, UnreadDot, WorkspacePicture } from '../../entities/avatars/WorkspaceMarks.tsx';
import type { WorkspaceChoice } from './use-workspace-choices.ts';

export function WorkspaceLabel({ choice, showsAddress }: { choice: WorkspaceChoice; showsAddress?: boolean }) {
  const { t } = useTranslation();
  // A problem dims the whole label. With showsAddress, a remote workspace that has a problem shows
  // the disconnected text in place of its URL, and a local one gets no second line.
  const { workspace, problemKey, hasUnread, isActive } = choice;
  const { name, remoteServer } = workspace;
  return (
    <span className={cn('flex min-w-0 flex-1 items-center gap-2.5', problemKey && 'opacity-60')}>
      <WorkspacePicture workspace={workspace} isLarge={showsAddress} />
      <span className="flex min-w-0 flex-col">
        <span className="truncate">{name}</span>
        {showsAddress && remoteServer && (
          <span className="text-faint truncate text-sm">{problemKey ? t('toast.disconnected') : remoteServer.url}</span>
        )}
      </span>
      {remoteServer && <RemoteMark problemKey={problemKey} />}
      {hasUnread && <UnreadDot />}
      {isActive && <Check className="ml-auto size-4 shrink-0" />}
    </span>
  );
}

/** Pressing one never chooses the row. */
export function WorkspaceButtons({ choice, onDone }: { choice: WorkspaceChoice; onDone: () => void }) {
  const { t } = useTranslation();
  // The active workspace is already open here, and its choice carries no remove function.
  if (choice.isActive) return null;
  // Wraps an action as a click handler. stopPropagation keeps the click from a handler on the
  // surrounding row, and onDone runs before the action, so the list can close before a dialog or
  // another window appears.
  const press = (act: () => void) => (event: React.MouseEvent) => {
    event.stopPropagation();
    onDone();
    act();
  };
  return (
    <>
      <IconButton label={t('workspace.removeWorkspace')} onClick={press(choice.remove)}>
        <Trash2 />
      </IconButton>
      {!choice.problemKey && (
        <IconButton label={t('sidebarMenu.openInNewWindow')} onClick={press(() => choice.open(true))}>
          <AppWindow />
        </IconButton>
      )}
    </>
  );
}
