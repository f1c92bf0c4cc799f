/*
 * Shows the state of the connection to a server as a strip with a title, a reason and, where it
 * applies, a retry button. TransportConnectionBanner only draws a state it is given, with wording
 * and tone from getTransportBannerCopy. WindowConnectionBanner feeds it the state of the current
 * window and makes the retry button reconnect.
 */
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import { cn } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { useTransportConnectionState } from '../../../hooks/desktop/use-transport-connection-state.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { Button } from '../../ui/button.tsx';
import { failWith } from '../../ui/show-failure.ts';
import { getTransportBannerCopy, shouldShowTransportConnectionBanner } from './transport-banner-copy.ts';

/**
 * Keyed by the tones of TransportBannerCopy, so a new tone needs an entry here too.
 */
const TONES = {
  error: 'bg-destructive/10 text-destructive-ink',
  warning: 'bg-info/12 text-info-ink',
  info: 'bg-accent/10 text-accent-ink',
};

export function TransportConnectionBanner({
  state,
  onRetry,
}: {
  state: TransportConnectionState;
  onRetry: () => void;
}) {
  const { t } = useTranslation();
  const { title, description, showRetry, tone } = getTransportBannerCopy(state);
  return (
    <div
      role="status"
      className={cn('border-line flex w-full shrink-0 items-center gap-3 border-t px-4 py-1.5', TONES[tone])}
    >
      <div className="min-w-0 flex-1">
        <p className="truncate font-medium">{title}</p>
        <p title={description} className="truncate text-sm">
          {description}
        </p>
      </div>
      {showRetry && (
        <Button variant="outline" size="sm" className="h-7" onClick={onRetry}>
          {t('common.retry')}
        </Button>
      )}
    </div>
  );
}

/** The banner of this window's link, while there is something to tell. */
export function WindowConnectionBanner() {
  const { t } = useTranslation();
  const state = useTransportConnectionState();
  // A state may be absent, and a connected, idle or local link shows nothing either.
  if (!state || !shouldShowTransportConnectionBanner(state)) return null;
  // A failed reconnect is reported here, while the banner itself goes on following the connection
  // state.
  const fail = failWith(t('toast.reconnectFailed'));
  return <TransportConnectionBanner state={state} onRetry={() => void desktopApi().reconnectTransport().catch(fail)} />;
}
