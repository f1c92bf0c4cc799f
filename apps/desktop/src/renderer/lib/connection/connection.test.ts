/*
 * Checks the connection helpers without a real server. The waiting is tested through a fake API
 * that replays a fixed list of states, while the other helpers are pure functions fed from tables
 * of input and expected result. Rows that look alike differ in the one field that tips the
 * decision.
 */
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import { describe, expect, it, vi } from 'vitest';
import {
  deriveSessionMessagesLoadState,
  formatSessionLoadFailure,
  getSessionsToRefreshAfterStaleReconnect,
  shouldTreatSessionLoadFailureAsTransportFallback,
  waitForTransportConnected,
} from './index.ts';

/**
 * A remote connection that is still coming up, so a test names only what differs from that.
 */
const state = (change: Partial<TransportConnectionState>): TransportConnectionState => ({
  mode: 'remote',
  status: 'reconnecting',
  url: 'wss://host',
  attempt: 1,
  updatedAt: 0,
  ...change,
});

/**
 * The first state answers the direct question, and on subscribing all of them are reported in
 * turn, the first one included.
 */
function apiReporting(...states: TransportConnectionState[]) {
  const unsubscribe = vi.fn();
  return {
    unsubscribe,
    getTransportConnectionState: async () => states[0]!,
    onTransportConnectionStateChanged: vi.fn((callback: (state: TransportConnectionState) => void) => {
      // Calls back before the subscriber has its unsubscribe function, so the code under test must
      // not need that function inside its callback.
      for (const reported of states) callback(reported);
      return unsubscribe;
    }),
  };
}

describe('waitForTransportConnected', () => {
  it('does not subscribe when the connection is up', async () => {
    const api = apiReporting(state({ status: 'connected' }));
    expect((await waitForTransportConnected(api)).status).toBe('connected');
    expect(api.onTransportConnectionStateChanged).not.toHaveBeenCalled();
  });

  it('waits until the connection is up, then lets go', async () => {
    const api = apiReporting(state({}), state({ status: 'disconnected' }), state({ status: 'connected' }));
    expect((await waitForTransportConnected(api)).status).toBe('connected');
    expect(api.unsubscribe).toHaveBeenCalledOnce();
  });

  // The rows go down the order of preference: the error's message, then the close code with its
  // reason, then the code alone, then a general text.
  it.each<[Partial<TransportConnectionState>, string]>([
    [{ lastError: { kind: 'auth', message: 'Authentication failed' } }, 'Authentication failed'],
    [{ lastClose: { code: 4005, reason: 'Invalid token' } }, 'Connection closed (4005) (Invalid token)'],
    [{ lastClose: { code: 1006 } }, 'Connection closed (1006)'],
    [{}, 'Connection failed'],
  ])('fails with the reason of a failed connection (%#)', async (failed, message) => {
    const api = apiReporting(state({}), state({ status: 'failed', ...failed }));
    // An Error is compared by its whole message, where a string would pass as a mere part of it; a
    // stray suffix after "(1006)" would go unnoticed.
    await expect(waitForTransportConnected(api)).rejects.toThrow(new Error(message));
  });

  // The only status reported is 'reconnecting', which settles nothing, so the timer of 10 ms
  // decides, and the subscription must still be ended.
  it('gives up after its limit', async () => {
    const api = apiReporting(state({}));
    const message = 'Timed out waiting for workspace connection after 10ms';
    await expect(waitForTransportConnected(api, { timeoutMs: 10 })).rejects.toThrow(message);
    expect(api.unsubscribe).toHaveBeenCalledOnce();
  });
});

describe('deriveSessionMessagesLoadState', () => {
  // An empty object will do, since only the number of messages counts.
  const message = {};
  it.each([
    [
      'expected messages not fetched yet',
      { session: { messages: [], messageCount: 2 }, messagesLoaded: false },
      'loading',
    ],
    ['one message in memory', { session: { messages: [message], messageCount: 2 }, messagesLoaded: false }, 'ready'],
    ['a session known to be empty', { session: { messages: [], messageCount: 0 }, messagesLoaded: false }, 'ready'],
    ['a count that is not known', { session: { messages: [] }, messagesLoaded: false }, 'loading'],
    ['a flag without its messages', { session: { messages: [], messageCount: 2 }, messagesLoaded: true }, 'loading'],
    ['the list knowing of an answer', { sessionMeta: { lastFinalMessageId: 'm' }, messagesLoaded: true }, 'loading'],
    ['a failed load', { sessionMeta: { messageCount: 2 }, messagesLoaded: false, loadError: 'boom' }, 'boom'],
    ['an old failure', { session: { messages: [message] }, messagesLoaded: true, loadError: 'boom' }, 'ready'],
  ])('%s', (_name, input, expected) => {
    const { messagesReady, messagesLoading, error } = deriveSessionMessagesLoadState(input);
    // Folds three fields into one word. An error shows up here only when the state is neither
    // ready nor loading, so the row 'boom' also proves that the spinner has stopped.
    expect(messagesReady ? 'ready' : messagesLoading ? 'loading' : error).toBe(expected);
  });
});

// An error of kind 'auth' counts even while the status is 'connected'. 'idle' is not among the
// unconnected statuses, and a local connection doesn't count even when it failed.
it.each([
  [state({ status: 'connected', lastError: { kind: 'auth', message: '' } }), true],
  [state({ status: 'connected' }), false],
  [state({ status: 'idle' }), false],
  [state({ status: 'failed' }), true],
  [state({ status: 'failed', mode: 'local' }), false],
  [undefined, false],
])('a failed session list counts as a connection problem (%#)', (given, expected) => {
  expect(shouldTreatSessionLoadFailureAsTransportFallback(given)).toBe(expected);
});

// A message of nothing but spaces is treated like a missing one.
it.each([
  [new Error('boom'), 'boom'],
  [new Error(' '), 'Unknown error'],
  ['text', 'text'],
  [undefined, 'Unknown error'],
])('words the failure %s', (failure, text) => expect(formatSessionLoadFailure(failure)).toBe(text));

it('reloads the session on screen first, then those at work, each once', () => {
  const sessions = new Map([
    ['a', {}],
    ['b', { isProcessing: true }],
    ['c', { isProcessing: false }],
  ]);
  // 'a' is idle yet comes first because it is on screen. In the next line 'b' is both on screen
  // and at work, and is still listed once.
  expect(getSessionsToRefreshAfterStaleReconnect(sessions, 'a')).toEqual(['a', 'b']);
  expect(getSessionsToRefreshAfterStaleReconnect(sessions, 'b')).toEqual(['b']);
  expect(getSessionsToRefreshAfterStaleReconnect(sessions, null)).toEqual(['b']);
});
