/*
 * Turns a state of the remote connection into one line for the page's console and a structured
 * report for the main process. `reportStatus` gets the report from `statusReport`, which picks the
 * level and wording by status and takes the reason from `formatTransportReason`.
 */
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import type { BridgeNative, TransportStatusReport } from './contract.ts';

/** Tells the application's log how the connection to a remote server fares. */
export function reportStatus(state: TransportConnectionState, native: Pick<BridgeNative, 'send'>): void {
  const report = statusReport(state);
  if (!report) return;
  // The level doubles as the name of the console method, so a new level must be one too.
  console[report.level](report.message);
  native.send('__transport:status', report);
}

/** Nothing for a local connection, or for a state that does not last. */
function statusReport(state: TransportConnectionState): TransportStatusReport | undefined {
  if (state.mode !== 'remote') return undefined;
  const { status, attempt, nextRetryInMs, lastError, lastClose, url } = state;
  // The report renames `lastError` to `error` and `lastClose` to `close`.
  const details = { status, attempt, nextRetryInMs, error: lastError, close: lastClose, url };
  const reason = formatTransportReason(state);
  switch (status) {
    case 'connected':
      return { level: 'info', message: `[transport] connected to ${url}`, ...details };
    case 'reconnecting': {
      const delay = nextRetryInMs === undefined ? '' : ` retry in ${nextRetryInMs}ms`;
      return {
        level: 'warn',
        message: `[transport] reconnecting (attempt ${attempt})${delay} — ${reason}`,
        ...details,
      };
    }
    case 'failed':
    case 'disconnected':
      return { level: 'error', message: `[transport] ${status} — ${reason}`, ...details };
    default:
      return undefined;
  }
}

/**
 * An error wins over a close, even when both are known. A close with code 1001 and reason "going
 * away" gives "close 1001 (going away)"; without a reason it is "close 1001".
 */
export function formatTransportReason({ lastError, lastClose }: TransportConnectionState): string {
  if (lastError) return `${lastError.kind}${lastError.code ? ` [${lastError.code}]` : ''}: ${lastError.message}`;
  if (lastClose?.code !== undefined) {
    return `close ${lastClose.code}${lastClose.reason ? ` (${lastClose.reason})` : ''}`;
  }
  return 'no additional details';
}
