/*
 * Draws a strip about the connection to the server, and nothing while its state is unknown,
 * connected or idle. During an attempt it shows a spinner; otherwise it offers a button to try
 * again.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { Spinner } from '@velto/ui';
import { Unplug } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useTransportConnectionState } from '../../hooks/desktop/use-transport-connection-state.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { Button } from '../ui/button.tsx';
import { toast } from '../ui/toaster.tsx';

export function TransportConnectionBanner() {
  const { t } = useTranslation();
  const state = useTransportConnectionState();
  if (!state || state.status === 'connected' || state.status === 'idle') return null;
  const isTrying = state.status === 'connecting' || state.status === 'reconnecting';
  // Success needs no handling, as the strip follows the state from the hook and not this promise.
  // A rejection becomes a toast, which is why the button can drop the promise with `void`.
  const retry = () =>
    desktopApi()
      .reconnectTransport()
      .catch((error) => toast.error(t('toast.reconnectFailed'), { description: describeFailure(error) }));
  return (
    <div role="status" className="bg-info/12 text-info-ink flex min-h-9 items-center gap-2 px-4 py-1">
      {isTrying ? <Spinner /> : <Unplug className="size-4" />}
      <span className="min-w-0 flex-1 truncate">
        {t(isTrying ? 'transport.reconnecting' : 'transport.disconnected')}
      </span>
      {!isTrying && (
        <Button variant="ghost" size="sm" className="h-7" onClick={() => void retry()}>
          {t('common.retry')}
        </Button>
      )}
    </div>
  );
}
