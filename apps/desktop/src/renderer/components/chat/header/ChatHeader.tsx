/*
 * Puts together a chat's header from the panel header, the title's menu, the actions and the
 * rename dialog. It takes plain values instead of the session, so that the shallow comparison of
 * memo can skip redraws while an answer streams in.
 */
import { memo } from 'react';
import type { SessionMeta } from '../../../atoms/sessions/sessions.ts';
import { PanelHeader } from '../../panel/PanelHeader.tsx';
import { SessionMenu } from '../session-menu/SessionMenu.tsx';
import { useRenaming } from '../session-menu/use-renaming.tsx';
import { ChatActions } from './ChatActions.tsx';

interface ChatHeaderProps {
  sessionId: string;
  title: string;
  /** The title that was given, if any. */
  name?: string;
  /**
   * While there is no record, the title is shown alone, without its menu and without actions.
   */
  meta?: SessionMeta;
  folderPath?: string;
  isBusy?: boolean;
  onSelectMessages: () => void;
}

/** The header gets no session, which is a new object with every streamed word. */
export const ChatHeader = memo(function ChatHeader(props: ChatHeaderProps) {
  // Renaming starts from the given name, or from the shown title if the chat has none.
  const { sessionId, title, name = title, meta, folderPath, isBusy, onSelectMessages } = props;
  const [renameDialog, rename] = useRenaming();
  return (
    <>
      <PanelHeader
        title={title}
        titleMenu={meta && <SessionMenu session={meta} onRename={() => rename({ id: sessionId, name })} />}
        isRegeneratingTitle={isBusy}
        actions={meta && <ChatActions meta={meta} folderPath={folderPath} onSelectMessages={onSelectMessages} />}
      />
      {renameDialog}
    </>
  );
});
