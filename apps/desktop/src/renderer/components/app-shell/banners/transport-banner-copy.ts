/*
 * Turns the state of a connection into the title, description, tone and retry flag of a banner,
 * and decides whether a banner is due. getFailureReason finds the best explanation at hand, and
 * getTransportBannerCopy uses it as the description unless the status has wording of its own.
 */
import { i18n } from '@velto/shared/i18n/instance';
import type { TransportConnectionState } from '@velto/shared/protocol/connection';

export interface TransportBannerCopy {
  title: string;
  description: string;
  showRetry: boolean;
  tone: 'warning' | 'error' | 'info';
}

/** A window on this machine's own server has no link that the user could mend. */
export const shouldShowTransportConnectionBanner = (state?: TransportConnectionState | null): boolean =>
  state?.mode === 'remote' && state.status !== 'connected' && state.status !== 'idle';

/**
 * Kinds that are missing here show the message of the error itself.
 */
const ERROR_KEYS: Partial<Record<string, string>> = {
  auth: 'transport.authFailed',
  protocol: 'transport.protocolMismatch',
  timeout: 'transport.timeout',
  network: 'transport.networkError',
};

/**
 * An error counts before a close code, and a close code before the plain waiting text.
 */
function getFailureReason({ lastError, lastClose, url }: TransportConnectionState): string {
  if (lastError) {
    // The shutdown code is tested before the kind, so a planned stop gets its own text although
    // its kind, server, has none.
    const key = lastError.code === 'SERVER_SHUTDOWN' ? 'transport.serverStops' : ERROR_KEYS[lastError.kind];
    return key ? i18n.t(key, { url }) : lastError.message;
  }
  if (lastClose?.code === undefined) return i18n.t('transport.waitingForConnection');
  const reason = lastClose.reason ? i18n.t('transport.wsClosedReason', { reason: lastClose.reason }) : '';
  return i18n.t('transport.wsClosedWithCode', { code: lastClose.code, reason });
}

export function getTransportBannerCopy(state: TransportConnectionState): TransportBannerCopy {
  const { status, url, attempt, nextRetryInMs } = state;
  const reason = getFailureReason(state);
  // Without a third argument the description is the failure reason. Retry is left out only while
  // an attempt is under way.
  const copy = (titleKey: string, tone: TransportBannerCopy['tone'], description = reason) => ({
    title: i18n.t(titleKey),
    description,
    showRetry: status !== 'connecting',
    tone,
  });
  switch (status) {
    case 'connecting':
      return copy('transport.connecting', 'info', i18n.t('transport.connectingDesc', { url }));
    case 'reconnecting': {
      // Without a known delay the text names no time. Seconds are rounded up, so 1600 ms reads as
      // 2 and only a delay of 0 reads as 0.
      const retry = i18n.t(nextRetryInMs === undefined ? 'transport.retrying' : 'transport.retryIn', {
        ms: nextRetryInMs,
        seconds: Math.ceil((nextRetryInMs ?? 0) / 1000),
      });
      return copy(
        'transport.reconnecting',
        'warning',
        i18n.t('transport.reconnectingDesc', { reason, retry, attempt }),
      );
    }
    case 'failed':
      return copy('transport.failed', 'error');
    case 'disconnected':
      return copy('transport.disconnected', 'warning');
    default:
      return copy('transport.defaultStatus', 'info');
  }
}
