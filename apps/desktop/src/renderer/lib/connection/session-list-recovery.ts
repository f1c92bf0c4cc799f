import type { TransportConnectionState } from '@velto/shared/protocol/connection';

const CONNECTION_ERRORS: ReadonlySet<string> = new Set(['auth', 'network', 'timeout']);
const UNCONNECTED: ReadonlySet<string> = new Set(['connecting', 'reconnecting', 'failed', 'disconnected']);

/**
 * Whether a failed load of the session list is only the remote connection's problem, which the banner shows already.
 */
export function shouldTreatSessionLoadFailureAsTransportFallback(
  state: TransportConnectionState | null | undefined,
): boolean {
  if (state?.mode !== 'remote') return false;
  return CONNECTION_ERRORS.has(state.lastError?.kind ?? '') || UNCONNECTED.has(state.status);
}

export function formatSessionLoadFailure(failure: unknown): string {
  const text = failure instanceof Error ? failure.message : failure;
  return typeof text === 'string' && text.trim() ? text : 'Unknown error';
}

/** Which sessions to load in full when events may have been lost: the one on screen, then those at work. */
export function getSessionsToRefreshAfterStaleReconnect(
  metaMap: ReadonlyMap<string, { isProcessing?: boolean }>,
  activeSessionId: string | null | undefined,
): string[] {
  const processing = [...metaMap].filter(([, meta]) => meta.isProcessing === true).map(([id]) => id);
  return [...new Set(activeSessionId ? [activeSessionId, ...processing] : processing)];
}
