import { memo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { PanelHeader } from '../../app-shell/panels/PanelHeader.tsx';
import { SessionMenu } from '../../app-shell/session-list/menus/SessionMenu.tsx';
import { RenameDialog } from '../../ui/rename-dialog.tsx';
import { ChatActions } from './ChatActions.tsx';

interface ChatHeaderProps {
  sessionId: string;
  title: string;
  /** The title that was given, if any. */
  name?: string;
  meta?: SessionMeta;
  folderPath?: string;
  isBusy?: boolean;
  onSelectMessages: () => void;
}

/** It gets no session, which is a new one with every streamed word. */
export const ChatHeader = memo(function ChatHeader(props: ChatHeaderProps) {
  const { sessionId, title, meta, folderPath, isBusy, onSelectMessages } = props;
  const { t } = useTranslation();
  const { onRenameSession } = useAppShellContext();
  const [name, setName] = useState<string | null>(null);
  return (
    <>
      <PanelHeader
        title={title}
        titleMenu={meta && <SessionMenu session={meta} onRename={() => setName(props.name ?? title)} />}
        isRegeneratingTitle={isBusy}
        actions={meta && <ChatActions meta={meta} folderPath={folderPath} onSelectMessages={onSelectMessages} />}
      />
      <RenameDialog
        open={name !== null}
        onOpenChange={(open) => !open && setName(null)}
        title={t('session.renameSession')}
        placeholder={t('session.enterSessionName')}
        value={name ?? ''}
        onValueChange={setName}
        onSubmit={() => {
          onRenameSession(sessionId, (name ?? '').trim());
          setName(null);
        }}
      />
    </>
  );
});
