import { IconButton } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { Folder, Pencil } from 'lucide-react';
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import { kanbanEditorTargetAtom } from '../../../atoms/board.ts';
import type { SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { WorkingDirectorySelector } from '../../chat-input/index.ts';
import { showFailure } from '../../ui/show-failure.ts';
import { FilesPopoverButton } from './FilesPopoverButton.tsx';
import { ShareMenu } from './ShareMenu.tsx';
import { StateBadgeFromStatus } from './StateBadge.tsx';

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
        <IconButton label={t('chat.workInFolder')} side="bottom" isActive={open}>
          <Folder />
        </IconButton>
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
  const { isCompactMode, onSessionStatusChange } = useAppShellContext();
  const setEditorTarget = useSetAtom(kanbanEditorTargetAtom);
  const { id, taskSlug, parentSessionId, sessionStatus, sharedUrl } = meta;
  const editTask = () => {
    setEditorTarget({ mode: 'edit', sessionId: id, taskSlug });
    navigate(routes.view.board());
  };
  return (
    <>
      {taskSlug && !parentSessionId && (
        <IconButton label={t('kanban.editTask')} onClick={editTask}>
          <Pencil />
        </IconButton>
      )}
      {!isCompactMode && (
        <StateBadgeFromStatus
          sessionId={id}
          currentSessionStatus={sessionStatus}
          onSessionStatusChange={(statusId) => onSessionStatusChange(id, statusId)}
        />
      )}
      {!isCompactMode && <FolderButton meta={meta} folderPath={folderPath} />}
      <FilesPopoverButton sessionId={id} />
      {!isCompactMode && <ShareMenu sessionId={id} sharedUrl={sharedUrl} onSelectMessages={onSelectMessages} />}
    </>
  );
}, showTheSame);
