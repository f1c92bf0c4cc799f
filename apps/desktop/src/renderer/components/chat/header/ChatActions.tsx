import { IconButton } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { Info, Pencil } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { kanbanEditorTargetAtom } from '../../../atoms/board.ts';
import type { SessionMeta } from '../../../atoms/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { navigate, routes } from '../../../lib/navigate.ts';
import { SessionInfoPopover } from '../SessionInfoPopover.tsx';
import { ShareMenu } from './ShareMenu.tsx';
import { StateBadgeFromStatus } from './StateBadge.tsx';

/** The right side of a chat's header. */
export function ChatActions({ meta, onSelectMessages }: { meta: SessionMeta; onSelectMessages: () => void }) {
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
      <SessionInfoPopover
        sessionId={id}
        side="bottom"
        trigger={
          <IconButton label={t('chat.sessionInfo')} side="bottom">
            <Info />
          </IconButton>
        }
      />
      {!isCompactMode && <ShareMenu sessionId={id} sharedUrl={sharedUrl} onSelectMessages={onSelectMessages} />}
    </>
  );
}
