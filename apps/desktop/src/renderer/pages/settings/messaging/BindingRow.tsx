/*
 * Shows one chat that is bound to a session, with buttons to open the session and to disconnect
 * the chat. The title and subtitle depend on whether the session is known, whether the chat is a
 * thread, and whether owners were passed. Changes are sent through the desktop API, and the row
 * keeps no state of its own.
 */
import type { MessagingBinding, MessagingPlatformOwnerInfo } from '@velto/shared/protocol/messaging';
import { IconButton } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { ArrowUpRight, MessageSquare } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { sessionMetaMapAtom } from '../../../atoms/sessions/sessions.ts';
import { BindingAllowListPopover } from '../../../components/messaging/access/BindingAllowListPopover.tsx';
import { attempt } from '../../../components/messaging/attempt.ts';
import { CardRow, CardSeparator, SubRowIcon } from '../../../components/messaging/card-rows.tsx';
import { Button } from '../../../components/ui/button.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { getSessionTitle } from '../../../lib/sessions/session-title.ts';

interface BindingRowProps {
  binding: MessagingBinding;
  /** Telegram's; with them the row offers the chat's access. */
  owners?: MessagingPlatformOwnerInfo[];
  /**
   * Only handed on to the access popover, so it has no effect without owners.
   */
  isBotOpen?: boolean;
}

function useRowText({ binding, owners }: BindingRowProps) {
  const { t } = useTranslation();
  const { sessionId, threadId, channelName, channelId } = binding;
  // The session may be absent from the map; the chat's name, or its id, then serves as the title.
  const session = useAtomValue(sessionMetaMapAtom).get(sessionId);
  const chat = channelName ?? channelId;
  const title = session ? getSessionTitle(session) : chat;
  // Threads come first, with or without owners. The comparison is with undefined, so a thread id
  // of 0 would still count. A channel 'ops' with thread 12 reads '# ops · Topic #12'.
  if (threadId !== undefined) return { title, subtitle: `# ${chat} · Topic #${threadId}` };
  // With no session the title is already the chat, so the subtitle is left out and the name does
  // not appear twice.
  if (!owners) return { title, subtitle: session && chat };
  // Left here are chats with owners and no thread. They get a fixed title, and the session's title
  // moves down to the subtitle.
  const icon = <SubRowIcon icon={MessageSquare} />;
  return { icon, title: t('settings.messaging.telegram.directSessionSubtitle'), subtitle: title };
}

/** Changes nothing by itself: the gateway's push brings the new state. */
export function BindingRow(props: BindingRowProps) {
  const { t } = useTranslation();
  const { id, sessionId, accessMode: mode, allowedSenderIds } = props.binding;
  // The separator stands above the row, so a list of rows needs none added between them.
  return (
    <>
      <CardSeparator />
      <CardRow {...useRowText(props)}>
        {props.owners && (
          <BindingAllowListPopover
            access={{ mode, allowedSenderIds }}
            workspaceOwners={props.owners}
            isBotOpen={props.isBotOpen}
            onChange={(access) => void attempt(desktopApi().setMessagingBindingAccess(id, access))}
          />
        )}
        <IconButton
          icon={<ArrowUpRight />}
          label={t('settings.messaging.bindings.openSession')}
          onClick={() => navigate(routes.view.allSessions(sessionId))}
        />
        <DisconnectButton onClick={() => void attempt(desktopApi().unbindMessagingBinding(id))} />
      </CardRow>
    </>
  );
}

/**
 * Only reports the click; the caller decides what is disconnected.
 */
export function DisconnectButton({ onClick }: { onClick: () => void }) {
  const { t } = useTranslation();
  return (
    <Button variant="ghost" size="sm" className="text-destructive-ink hover:text-destructive-ink" onClick={onClick}>
      {t('common.disconnect')}
    </Button>
  );
}
