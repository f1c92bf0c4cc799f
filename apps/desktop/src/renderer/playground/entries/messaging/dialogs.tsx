/*
 * Lets the messaging dialogs and the session submenu be opened in chosen states without a real
 * messaging service. The wrapper dismissible gives a dialog its onClose, a way to reopen it and a
 * fresh start whenever its controls change. State that a component does not take as a prop is
 * pushed into the shared playgroundMessaging mock from an effect: WhatsApp events for the connect
 * dialog, connected accounts for the submenu.
 */
import { PLATFORM_IDS, type PlatformId, type WhatsAppUiEvent } from '@velto/shared/protocol/messaging';
import { DropdownMenu, DropdownMenuTrigger, StyledDropdownMenuContent } from '@velto/ui';
import { useEffect, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { MessagingSessionMenuItem } from '../../../components/chat/session-menu/MessagingSessionMenuItem.tsx';
import { PLATFORMS } from '../../../components/entities/platforms/MessagingPlatformIcon.tsx';
import type { BotPlatform } from '../../../components/messaging/connect/bot-forms.ts';
import { BotConnectDialog } from '../../../components/messaging/connect/BotConnectDialog.tsx';
import { WhatsAppConnectDialog } from '../../../components/messaging/connect/WhatsAppConnectDialog.tsx';
import { MessagingDialogHost } from '../../../components/messaging/MessagingDialogHost.tsx';
import { PairingCodeDialog } from '../../../components/messaging/pairing/PairingCodeDialog.tsx';
import { Button } from '../../../components/ui/button.tsx';
import { playgroundMessaging } from '../../mock/index.ts';
import { entry } from '../../registry/entry.ts';
import { SAMPLE_QR } from '../../samples/messaging.ts';

/** A change of the controls brings a dismissed dialog back, from its start. */
function dismissible<Props extends object>(Dialog: (props: Props & { onClose: () => void }) => ReactNode) {
  // Each call of dismissible makes a new component type, so it belongs at module level. Called
  // during a render, it would make React remount the dialog each time.
  return function Preview(props: Props) {
    // The text stands for the state of the controls and is compared by value, so a new props
    // object with equal contents does not restart the dialog. JSON.stringify leaves functions out,
    // so a handler that is new on each render does not count as a change.
    const controls = JSON.stringify(props);
    // Remembers the controls under which the dialog was closed, not a plain yes or no. It starts
    // undefined, which never equals the controls text, so the dialog is open at first; Reopen sets
    // it back to that.
    const [dismissedAt, dismiss] = useState<string>();
    // The key remounts the dialog when a control changes, which drops what was typed into it and
    // runs its state initialisers again. onClose comes after the spread props so that they cannot
    // replace it.
    if (dismissedAt !== controls) return <Dialog key={controls} {...props} onClose={() => dismiss(controls)} />;
    return (
      <p>
        Dialog dismissed.
        <Button variant="link" className="underline" onClick={() => dismiss(undefined)}>
          Reopen
        </Button>
      </p>
    );
  };
}

interface PairingControls {
  platform: PlatformId;
  /**
   * An empty code means that there is no pairing yet; the dialog then gets undefined for it, as in
   * the Generating variant.
   */
  code: string;
  /** Below zero it never expires. */
  expiresInSeconds: number;
  botUsername: string;
  error: string;
}

/**
 * Turns flat controls into what the dialog takes: translated texts chosen by platform and a
 * pairing object. error needs no handling here, as it travels with the spread props.
 */
const PairingCodeDialogPreview = dismissible<PairingControls>(function Pairing(props) {
  const { platform, code, botUsername, expiresInSeconds } = props;
  const { t } = useTranslation();
  // Worked out once per mount, since computing it on each render would keep pushing the deadline
  // ahead. 300 gives a time 300000 ms from now, 0 one that is already reached, and -1 gives
  // undefined. A changed control still takes effect, because dismissible remounts this component.
  const [expiresAt] = useState(() => (expiresInSeconds < 0 ? undefined : Date.now() + expiresInSeconds * 1000));
  return (
    <PairingCodeDialog
      {...props}
      title={t('dialog.pairingCode.title', { platform: PLATFORMS[platform].name })}
      description={t('dialog.pairingCode.instructions')}
      hint={t(`dialog.pairingCode.sendCommand.${platform}`)}
      pairing={code ? { code, expiresAt, botUsername } : undefined}
    />
  );
});

interface WhatsAppControls {
  phase: 'show_qr' | 'idle' | 'starting' | 'connected' | 'error';
  errorMessage: string;
}

/**
 * Translates a phase into the event that brings it about. 'idle' and 'starting' have none, so the
 * dialog is left as it opens. An error with an empty message gets the general text, because the
 * empty string is falsy.
 */
function eventOf({ phase, errorMessage }: WhatsAppControls): WhatsAppUiEvent | undefined {
  if (phase === 'show_qr') return { type: 'qr', qr: SAMPLE_QR };
  if (phase === 'connected') return { type: 'connected', name: 'Ada' };
  return phase === 'error' ? { type: 'error', message: errorMessage || 'Pairing failed: unknown error' } : undefined;
}

const WhatsAppConnectDialogPreview = dismissible<WhatsAppControls>(function WhatsApp({ phase, errorMessage, onClose }) {
  // A child's effects run first, so the dialog is listening by now.
  useEffect(() => {
    const event = eventOf({ phase, errorMessage });
    // The dialog has no prop for its phase, so the event reaches it through the mock.
    if (event) playgroundMessaging().fireWAEvent(event);
  }, [phase, errorMessage]);
  return <WhatsAppConnectDialog onClose={onClose} />;
});

/**
 * Shows the submenu item inside a real dropdown. MessagingDialogHost stands beside the menu and
 * not in its content, so a dialog opened from the submenu does not depend on the menu staying
 * open.
 */
function MessagingSubmenuPreview(props: { telegramConnected: boolean; whatsappConnected: boolean }) {
  const { telegramConnected, whatsappConnected } = props;
  useEffect(() => {
    // A name marks the platform as connected and undefined as not connected. The mock is shared
    // and this effect has no cleanup, so the last values stay set after the preview unmounts.
    playgroundMessaging().setConnected('telegram', telegramConnected ? 'playground_bot' : undefined);
    playgroundMessaging().setConnected('whatsapp', whatsappConnected ? 'Ada' : undefined);
  }, [telegramConnected, whatsappConnected]);
  return (
    <div className="flex flex-col items-start gap-3">
      <p className="text-faint text-sm">
        Click the button to open the session menu. Hover “Connect messaging” for the submenu.
      </p>
      <DropdownMenu>
        <DropdownMenuTrigger>
          <Button variant="outline">Session options</Button>
        </DropdownMenuTrigger>
        <StyledDropdownMenuContent align="start">
          <MessagingSessionMenuItem sessionId="playground-session-xyz" />
        </StyledDropdownMenuContent>
      </DropdownMenu>
      <MessagingDialogHost />
    </div>
  );
}

/**
 * Variants list only the controls that differ: Expired changes expiresInSeconds to 0 and keeps the
 * code 482913. The bot entry offers four platforms and leaves out WhatsApp, which is linked by a
 * QR code in a dialog of its own.
 */
export const entries = [
  entry(dismissible<{ platform: BotPlatform; reconfigure: boolean }>(BotConnectDialog), {
    id: 'messaging-bot-connect',
    name: 'BotConnectDialog',
    category: 'Messaging',
    description: 'Tests and saves the credentials of a bot',
    holdsSecrets: true,
    controls: { platform: { options: ['telegram', 'discord', 'slack', 'lark'] }, reconfigure: false },
    variants: { Slack: { platform: 'slack' }, Lark: { platform: 'lark' } },
  }),
  entry(PairingCodeDialogPreview, {
    id: 'messaging-pairing-code',
    name: 'PairingCodeDialog',
    category: 'Messaging',
    description: 'The command that pairs a chat with a session',
    controls: {
      platform: { options: PLATFORM_IDS },
      code: '482913',
      expiresInSeconds: 300,
      botUsername: 'playground_bot',
      error: '',
    },
    variants: {
      Generating: { code: '' },
      Expired: { expiresInSeconds: 0 },
      'No expiry': { expiresInSeconds: -1 },
      Failed: { error: 'Too many requests' },
    },
  }),
  entry(WhatsAppConnectDialogPreview, {
    id: 'messaging-whatsapp-connect',
    name: 'WhatsAppConnectDialog',
    category: 'Messaging',
    description: 'Links an account by a QR code',
    controls: { phase: { options: ['show_qr', 'idle', 'starting', 'connected', 'error'] }, errorMessage: '' },
    variants: { Starting: { phase: 'starting' }, Connected: { phase: 'connected' }, Failed: { phase: 'error' } },
  }),
  entry(MessagingSubmenuPreview, {
    id: 'messaging-submenu',
    name: 'MessagingSessionMenuItem',
    category: 'Messaging',
    description: 'The submenu of a session, with the dialogs that it opens',
    controls: { telegramConnected: true, whatsappConnected: false },
  }),
];
