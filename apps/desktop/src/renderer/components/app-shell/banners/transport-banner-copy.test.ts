/*
 * Checks the banner's wording, tone and retry button for the ways a connection can be down, and
 * then which states show a banner at all. Each case lays a few changed fields over one failed
 * remote state and matches the English text that results.
 */
import { setupI18n } from '@velto/shared/i18n/setup';
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import { initReactI18next } from 'react-i18next';
import { beforeAll, expect, it } from 'vitest';
import { getTransportBannerCopy, shouldShowTransportConnectionBanner } from './transport-banner-copy.ts';

const FAILED: TransportConnectionState = {
  mode: 'remote',
  status: 'failed',
  url: 'wss://far',
  attempt: 3,
  updatedAt: 0,
};

// The texts must be loaded before any case runs. The void keeps the result from Vitest, which
// would take a returned function for a teardown.
beforeAll(() => void setupI18n([initReactI18next]));

// Each row holds the changed fields, a pattern for the description and the tone. The wait of 1600
// ms must read as 2 s, because seconds are rounded up.
it.each<[Partial<TransportConnectionState>, RegExp, string]>([
  [{ lastError: { kind: 'auth', message: 'Invalid token' } }, /VELTO_SERVER_TOKEN/, 'error'],
  [{ lastError: { kind: 'server', message: 'Disk full' } }, /^Disk full$/, 'error'],
  [
    { status: 'reconnecting', lastError: { kind: 'server', code: 'SERVER_SHUTDOWN', message: 'Bye' } },
    /^The server is shutting down\. Trying again/,
    'warning',
  ],
  [{ status: 'reconnecting', nextRetryInMs: 0 }, /in 0 s \(attempt 3\)/, 'warning'],
  [{ status: 'reconnecting', nextRetryInMs: 1600 }, /in 2 s \(attempt 3\)/, 'warning'],
  [{ status: 'disconnected', lastClose: { code: 1001, reason: 'Going away' } }, /1001: Going away/, 'warning'],
  [{ status: 'connecting' }, /wss:\/\/far/, 'info'],
])('tells of %j', (state, description, tone) => {
  const copy = getTransportBannerCopy({ ...FAILED, ...state });
  // In these rows only the connecting state has the info tone, so the tone also tells whether
  // retry is expected.
  expect(copy).toMatchObject({ description: expect.stringMatching(description), tone, showRetry: tone !== 'info' });
});

it('is shown for a remote link that is down, and for no other', () => {
  const states = [FAILED, { ...FAILED, mode: 'local' }, { ...FAILED, status: 'idle' }, null] as const;
  expect(states.map(shouldShowTransportConnectionBanner)).toEqual([true, false, false, false]);
});
