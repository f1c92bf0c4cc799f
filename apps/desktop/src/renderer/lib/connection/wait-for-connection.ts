/*
 * Returns at once when the connection is up, and otherwise subscribes and lets the first of three
 * events settle one promise: connected, failed or the time limit. Other statuses, 'disconnected'
 * among them, only prolong the wait. The timer and the subscription are released however it ends.
 */
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import type { ClientApi } from '../../../transport/client-api.ts';

const DEFAULT_TIMEOUT_MS = 12_000;

type ConnectionApi = Pick<ClientApi, 'getTransportConnectionState' | 'onTransportConnectionStateChanged'>;

/** For a request that must not fail just because the connection is still coming up. */
export async function waitForTransportConnected(
  api: ConnectionApi,
  { timeoutMs = DEFAULT_TIMEOUT_MS }: { timeoutMs?: number } = {},
): Promise<TransportConnectionState> {
  const current = await api.getTransportConnectionState();
  if (current.status === 'connected') return current;

  const { promise, resolve, reject } = Promise.withResolvers<TransportConnectionState>();
  const timer = setTimeout(() => {
    reject(new Error(`Timed out waiting for workspace connection after ${timeoutMs}ms`));
  }, timeoutMs);
  const unsubscribe = api.onTransportConnectionStateChanged((state) => {
    if (state.status === 'connected') resolve(state);
    else if (state.status === 'failed') reject(new Error(describeFailure(state)));
  });
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    unsubscribe();
  }
}

function describeFailure({ lastError, lastClose }: TransportConnectionState): string {
  // An empty message falls through to the close code. The code is compared with undefined, so that
  // a 0 would still be printed.
  if (lastError?.message) return lastError.message;
  if (lastClose?.code === undefined) return 'Connection failed';
  return `Connection closed (${lastClose.code})${lastClose.reason ? ` (${lastClose.reason})` : ''}`;
}
