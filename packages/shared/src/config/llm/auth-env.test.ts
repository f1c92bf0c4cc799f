/*
 * Checks which environment variables carry a connection's secret, and that a reset undoes what was
 * set later. The table runs the resolver with small functions in place of the credential store and
 * the token source, while the second test changes the real process environment.
 */
import { expect, test } from 'vitest';
import { resetManagedAnthropicAuthEnvVars, resolveAuthEnvVars } from './auth-env.ts';
import type { LlmAuthType, LlmProviderType } from './llm-connections.ts';

const BASE = 'http://127.0.0.1:1';

// A missing secret is no failure in two of the Anthropic rows: an address of its own gets a
// placeholder key, and 'environment' asks for no secret. The 'pi' row stays empty despite its
// address, because the resolver returns before it looks at that.
test.each<[LlmProviderType, LlmAuthType, string | undefined, string | null, Record<string, string>, string?]>([
  ['anthropic', 'api_key', undefined, 'key', { ANTHROPIC_API_KEY: 'key' }],
  ['anthropic', 'api_key', undefined, null, {}, 'No API key found for: main'],
  ['anthropic', 'api_key', BASE, null, { ANTHROPIC_BASE_URL: BASE, ANTHROPIC_API_KEY: 'not-needed' }],
  ['anthropic', 'bearer_token', undefined, 'token', { CLAUDE_CODE_OAUTH_TOKEN: 'token' }],
  ['anthropic', 'bearer_token', undefined, null, {}, 'No token found for: main'],
  ['anthropic', 'oauth', undefined, 'signed-in', { CLAUDE_CODE_OAUTH_TOKEN: 'signed-in' }],
  ['anthropic', 'oauth', undefined, null, {}, 'Failed to get OAuth token for: main'],
  ['anthropic', 'environment', undefined, null, {}],
  ['pi', 'api_key', BASE, null, {}],
])('%s with %s, address %s and secret %s', async (providerType, authType, baseUrl, secret, envVars, warning) => {
  const credentials = { getLlmApiKey: async () => secret };
  const connection = { providerType, authType, baseUrl };
  const resolved = await resolveAuthEnvVars(connection, 'main', credentials, async () => ({ accessToken: secret }));
  expect(resolved).toEqual({ envVars, success: !warning, ...(warning && { warning }) });
});

test('a reset never routes to Bedrock', () => {
  const before = { ...process.env };
  process.env.CLAUDE_CODE_USE_BEDROCK = '1';
  process.env.ANTHROPIC_API_KEY = 'left over';
  resetManagedAnthropicAuthEnvVars();
  // Gone even if the process was started with it, unlike the key below, which goes back to its
  // starting value or to none.
  expect(process.env.CLAUDE_CODE_USE_BEDROCK).toBeUndefined();
  expect(process.env.ANTHROPIC_API_KEY).toBe(before.ANTHROPIC_API_KEY);
});
