/*
 * Offers a submenu of messaging platforms through which a session can be connected to a chat. A
 * click asks for the platform's status first and then goes one of three ways: to the pairing
 * dialog, to the WhatsApp connection dialog, or to the messaging settings with a toast. The
 * dialogs are opened by setting a shared atom.
 */
import { PLATFORM_IDS, type PlatformId } from '@velto/shared/protocol/messaging';
import { StyledDropdownMenuItem } from '@velto/ui';
import { useSetAtom } from 'jotai';
import { MessageSquare } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { hasMessaging, messagingDialogAtom } from '../../../atoms/messaging.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { Submenu } from '../../entities/menu-parts.tsx';
import { MessagingPlatformIcon, PLATFORMS } from '../../entities/platforms/MessagingPlatformIcon.tsx';
import { toast } from '../../ui/toaster.tsx';

/** An unreadable status counts as connected, so that the server's own refusal reaches the dialog. */
const isConnected = (platform: PlatformId): Promise<boolean> =>
  desktopApi()
    .getMessagingConfig()
    .then(
      ({ runtime }) => runtime[platform].connected,
      () => true,
    );

/** Pairs the session with a chat, or leads to the platform's setup first. */
function useMessagingConnect(sessionId: string) {
  const { t } = useTranslation();
  const openDialog = useSetAtom(messagingDialogAtom);
  return async (platform: PlatformId) => {
    // The status is fetched anew at each click, so a platform that was connected since the menu
    // was drawn goes straight to pairing.
    if (await isConnected(platform)) return openDialog({ kind: 'pairing', platform, sessionId });
    // The dialog carries the session along, so that pairing can follow the connection. The way
    // through the settings below doesn't, and the user has to choose the platform again
    // afterwards.
    if (platform === 'whatsapp') return openDialog({ kind: 'wa_connect', continueToPairingSessionId: sessionId });
    navigate(routes.view.settings('messaging'));
    toast.info(t('toast.messagingNotConfigured', { platform: PLATFORMS[platform].name }));
  };
}

export function MessagingSessionMenuItem({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation();
  const connect = useMessagingConnect(sessionId);
  // Must come after the hooks, whose order has to be the same in every render.
  if (!hasMessaging()) return null;
  return (
    <Submenu icon={<MessageSquare />} label={t('sessionMenu.connectMessaging')}>
      {PLATFORM_IDS.map((platform) => (
        <StyledDropdownMenuItem key={platform} onClick={() => void connect(platform)}>
          <MessagingPlatformIcon platform={platform} />
          {PLATFORMS[platform].name}
        </StyledDropdownMenuItem>
      ))}
    </Submenu>
  );
}
