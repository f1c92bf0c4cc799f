import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import type { WhatsAppUiEvent } from '@velto/shared/protocol/messaging';
import { Spinner } from '@velto/ui';
import { Check } from 'lucide-react';
import { QRCodeSVG } from 'qrcode.react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isWindowWorkspace } from '../../../lib/connection/window-workspace.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog.tsx';
import { reasonOf } from '../attempt.ts';

const SHOW_SUCCESS_MS = 1200;

type Phase =
  | { kind: 'starting' }
  | { kind: 'show_qr'; qr: string }
  | { kind: 'connected'; name?: string }
  | { kind: 'error'; message: string };

function phaseAfter(phase: Phase, event: WhatsAppUiEvent): Phase {
  switch (event.type) {
    case 'qr':
      return { kind: 'show_qr', qr: event.qr };
    case 'connected':
      return { kind: 'connected', name: event.name };
    case 'disconnected':
      return event.loggedOut ? { kind: 'error', message: i18n.t('dialog.whatsapp.loggedOut') } : phase;
    case 'unavailable':
    case 'error':
      return { kind: 'error', message: translateEngineText(event.message, event.said) };
    case 'pairing_code':
      return phase;
  }
}

function useLinking(): Phase {
  const [phase, setPhase] = useState<Phase>({ kind: 'starting' });
  useEffect(() => {
    const stop = desktopApi().onWhatsAppEvent(({ workspaceId, event }) => {
      if (isWindowWorkspace(workspaceId)) setPhase((last) => phaseAfter(last, event));
    });
    desktopApi()
      .startWhatsAppConnect()
      .catch((failure) => setPhase({ kind: 'error', message: reasonOf(failure) }));
    return stop;
  }, []);
  return phase;
}

function PhaseView({ phase }: { phase: Phase }) {
  const { t } = useTranslation();
  if (phase.kind === 'error') {
    return (
      <p role="alert" className="bg-destructive/10 text-destructive-ink rounded-lg p-3 wrap-anywhere select-text">
        {phase.message}
      </p>
    );
  }
  if (phase.kind === 'show_qr') {
    return (
      <div className="flex flex-col items-center gap-3">
        <div className="rounded-xl bg-[white] p-4">
          <QRCodeSVG value={phase.qr} size={240} level="M" title={t('dialog.whatsapp.title')} />
        </div>
        <p className="text-muted text-center text-sm whitespace-pre-line">{t('dialog.whatsapp.qrInstructions')}</p>
      </div>
    );
  }
  const isConnected = phase.kind === 'connected';
  const connectedKey = isConnected && phase.name ? 'dialog.whatsapp.connectedAs' : 'settings.messaging.connected';
  return (
    <p role="status" className="flex items-center justify-center gap-2 py-6">
      {isConnected ? <Check className="text-success-ink size-4" /> : <Spinner />}
      {isConnected ? t(connectedKey, { name: phase.name }) : t('dialog.whatsapp.starting')}
    </p>
  );
}

interface WhatsAppConnectDialogProps {
  onClose: () => void;
  /** Called in place of `onClose` once the account is linked. */
  onConnected?: () => void;
}

/** Mounting it starts the connection. */
export function WhatsAppConnectDialog({ onClose, onConnected = onClose }: WhatsAppConnectDialogProps) {
  const { t } = useTranslation();
  const phase = useLinking();
  const goOn = useLatest(onConnected);
  useEffect(() => {
    if (phase.kind !== 'connected') return undefined;
    const timer = setTimeout(() => goOn()(), SHOW_SUCCESS_MS);
    return () => clearTimeout(timer);
  }, [phase.kind, goOn]);
  return (
    // Closing the notice of the link gives up nothing: it only saves the wait.
    <Dialog open onOpenChange={phase.kind === 'connected' ? onConnected : onClose}>
      <DialogContent className="max-w-[480px]">
        <DialogHeader title={t('dialog.whatsapp.title')} description={t('dialog.whatsapp.description')} />
        <p className="text-muted text-sm">{t('dialog.whatsapp.selfChatHint')}</p>
        <PhaseView phase={phase} />
      </DialogContent>
    </Dialog>
  );
}
