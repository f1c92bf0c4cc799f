/*
 * Shows the one messaging dialog that the atom names, or nothing when it is null. Connecting
 * WhatsApp leads on to pairing by writing the next dialog into the same atom.
 */
import { useAtom } from 'jotai';
import { useCallback } from 'react';
import { messagingDialogAtom } from '../../atoms/messaging.ts';
import { WhatsAppConnectDialog } from './connect/WhatsAppConnectDialog.tsx';
import { SessionPairingDialog } from './pairing/SessionPairingDialog.tsx';

/** Each dialog makes its own request, so an answer that comes after closing has nothing to reopen. */
export function MessagingDialogHost() {
  const [dialog, setDialog] = useAtom(messagingDialogAtom);
  const close = useCallback(() => setDialog(null), [setDialog]);
  if (!dialog) return null;
  if (dialog.kind === 'wa_connect') {
    const sessionId = dialog.continueToPairingSessionId;
    const pair = () => setDialog({ kind: 'pairing', platform: 'whatsapp', sessionId });
    return <WhatsAppConnectDialog onClose={close} onConnected={pair} />;
  }
  const { platform, sessionId } = dialog;
  // The key makes a fresh dialog for another platform or session, so no state carries over from
  // the one before.
  return <SessionPairingDialog key={`${platform}:${sessionId}`} {...{ platform, sessionId }} onClose={close} />;
}
