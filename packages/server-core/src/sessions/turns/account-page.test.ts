/*
 * Parses provider errors and checks whether `withAccountPage` adds a link to the page where the
 * account is paid.
 */
import { parseError } from '@velto/shared/agent/errors';
import { expect, it } from 'vitest';
import { withAccountPage } from './account-page.ts';

const key = { authType: 'api_key', providerType: 'anthropic' } as const;

// The last three rows each change one condition, a mere rate limit, an own base URL or a sign-in
// by OAuth, and must get no link.
it.each([
  ['402 Payment required', key, 'https://console.anthropic.com'],
  [
    '429 You exceeded your current quota',
    { ...key, providerType: 'pi', piAuthProvider: 'openai' } as const,
    'https://platform.openai.com',
  ],
  ['429 Too many requests', key, undefined],
  ['402 Payment required', { ...key, baseUrl: 'https://gateway.example' }, undefined],
  ['402 Payment required', { ...key, authType: 'oauth' } as const, undefined],
])('"%s" leads to the page where it is paid: %j', (said, connection, url) => {
  const { actions } = withAccountPage(parseError(new Error(said)), connection);
  expect(actions.find(({ action }) => action === 'open_url')?.url).toBe(url);
});
