import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { toast } from '../../ui/toaster.tsx';
import { PairingCodeDialog } from './PairingCodeDialog.tsx';

const POLL_MS = 1500;

/** Shows a code for the group, and closes once the workspace has a supergroup. */
export function TelegramSupergroupPairingDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation();
  const { value: pairing, error } = useAnswer(() => desktopApi().generateMessagingSupergroupCode('telegram'));
  const finish = useLatest(() => {
    toast.success(t('settings.messaging.telegram.supergroup.pairedToast'));
    onClose();
  });
  useEffect(() => {
    if (!pairing) return undefined;
    let isWaiting = true;
    const look = async () => {
      const supergroup = await desktopApi()
        .getMessagingSupergroup()
        .catch(() => null);
      if (supergroup && isWaiting) finish()();
    };
    const timer = setInterval(() => void look(), POLL_MS);
    return () => {
      isWaiting = false;
      clearInterval(timer);
    };
  }, [pairing, finish]);
  return (
    <PairingCodeDialog
      platform="telegram"
      title={t('settings.messaging.telegram.supergroup.dialogTitle')}
      description={t('settings.messaging.telegram.supergroup.dialogDescription')}
      hint={t('settings.messaging.telegram.supergroup.dialogSendHint')}
      pairing={pairing}
      error={error}
      onClose={onClose}
    />
  );
}
