import type { PairingCodeResult, PlatformId } from '@velto/shared/protocol/messaging';
import { IconButton, Spinner } from '@velto/ui';
import { Copy, ExternalLink } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { useNow } from '../../../lib/use-interval.ts';
import { Button } from '../../ui/button.tsx';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog.tsx';
import { attempt } from '../attempt.ts';

interface PairingCodeDialogProps {
  platform: PlatformId;
  title: string;
  description: string;
  /** Where to send the command. */
  hint: string;
  /** Absent while it is being made. */
  pairing?: Omit<PairingCodeResult, 'expiresAt'> & { expiresAt?: number };
  error?: string;
  onClose: () => void;
}

function Countdown({ expiresAt }: { expiresAt: number }) {
  const { t } = useTranslation();
  const left = Math.floor((expiresAt - useNow(1000)) / 1000);
  if (left <= 0) return <p className="text-destructive-ink text-sm">{t('dialog.pairingCode.expired')}</p>;
  const time = { minutes: Math.floor(left / 60), seconds: String(left % 60).padStart(2, '0') };
  return <p className="text-muted tabular text-sm">{t('dialog.pairingCode.expiresIn', time)}</p>;
}

function BotLink({ username }: { username: string }) {
  const address = `t.me/${encodeURIComponent(username)}`;
  return (
    <Button variant="link" size="sm" onClick={() => void attempt(desktopApi().openUrl(`https://${address}`))}>
      <ExternalLink />
      {address}
    </Button>
  );
}

function Body({ platform, hint, pairing, error }: PairingCodeDialogProps) {
  const { t } = useTranslation();
  if (error) {
    return (
      <p role="alert" className="text-destructive-ink wrap-anywhere">
        {error}
      </p>
    );
  }
  if (!pairing) {
    return (
      <p role="status" className="text-muted flex items-center gap-2 py-6">
        <Spinner />
        {t('dialog.pairingCode.generating')}
      </p>
    );
  }
  const command = `/pair ${pairing.code}`;
  // Slack's client takes a message that begins with a slash for a command of its own.
  const copy = () => navigator.clipboard.writeText(platform === 'slack' ? ` ${command}` : command);
  return (
    <>
      <p className="pl-[0.25em] font-mono text-[32px] leading-10 font-semibold tracking-[0.25em]">{pairing.code}</p>
      <div className="bg-fill-2 flex items-center gap-1 rounded-md py-1 pr-1 pl-3">
        <code className="font-mono text-sm select-all">{command}</code>
        <IconButton
          icon={<Copy />}
          label={t('common.copy')}
          side="right"
          onClick={() => void attempt(copy(), t('common.copied'))}
        />
      </div>
      <p className="text-muted text-sm text-balance">{hint}</p>
      {platform === 'telegram' && pairing.botUsername && <BotLink username={pairing.botUsername} />}
      {pairing.expiresAt && <Countdown key={pairing.expiresAt} expiresAt={pairing.expiresAt} />}
    </>
  );
}

/** Shows the command that pairs a chat with a session, or a supergroup with the workspace. */
export function PairingCodeDialog(props: PairingCodeDialogProps) {
  return (
    <Dialog open onOpenChange={props.onClose}>
      <DialogContent>
        <DialogHeader title={props.title} description={props.description} />
        <div className="flex flex-col items-center gap-3 py-2 text-center">
          <Body {...props} />
        </div>
      </DialogContent>
    </Dialog>
  );
}
