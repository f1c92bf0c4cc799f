import type { PlatformId } from '@velto/shared/protocol/messaging';
import { useAtomValue } from 'jotai';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { messagingBindingsBySessionAtom } from '../../../atoms/messaging.ts';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { noteUsedChat } from '../../../lib/sessions/unused-chats.ts';
import { PLATFORMS } from '../../entities/platforms/MessagingPlatformIcon.tsx';
import { toast } from '../../ui/toaster.tsx';
import { PairingCodeDialog } from './PairingCodeDialog.tsx';

interface SessionPairingDialogProps {
  sessionId: string;
  platform: PlatformId;
  onClose: () => void;
}

/** Only a binding made after the request is its success. Told by the server's own times: our clock may differ. */
async function requestPairing(sessionId: string, platform: PlatformId) {
  // The user now goes for the phone, and may have another chat open meanwhile.
  noteUsedChat(sessionId);
  const earlier = await desktopApi().getMessagingBindings();
  const pairing = await desktopApi().generateMessagingPairingCode(sessionId, platform);
  return { pairing, newestBefore: Math.max(0, ...earlier.map(({ createdAt }) => createdAt)) };
}

export function SessionPairingDialog({ sessionId, platform, onClose }: SessionPairingDialogProps) {
  const { t } = useTranslation();
  const { value, error } = useAnswer(() => requestPairing(sessionId, platform));
  const bindings = useAtomValue(messagingBindingsBySessionAtom).get(sessionId) ?? [];
  const isPaired = value && bindings.some((made) => made.platform === platform && made.createdAt > value.newestBefore);
  useEffect(() => {
    if (!isPaired) return;
    toast.success(t('toast.messagingPaired'));
    onClose();
  }, [isPaired, onClose, t]);
  // Telegram has its list of owners, and on WhatsApp only the user's own notes count.
  const admitsMembers = platform !== 'telegram' && platform !== 'whatsapp';
  return (
    <PairingCodeDialog
      platform={platform}
      title={t('dialog.pairingCode.title', { platform: PLATFORMS[platform].name })}
      description={[t('dialog.pairingCode.instructions'), admitsMembers && t('dialog.pairingCode.sharedChannel')]
        .filter(Boolean)
        .join(' ')}
      hint={t(`dialog.pairingCode.sendCommand.${platform}`)}
      pairing={value?.pairing}
      error={error}
      onClose={onClose}
    />
  );
}
