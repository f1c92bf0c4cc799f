/*
 * Asks a local fake server for the models, once with an API key and once with a sign-in token, and
 * checks both the list that comes back and the headers that the server received.
 */
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { expect, it, onTestFinished } from 'vitest';
import type { FetchModelsArgs } from './types.ts';
import { fetchAnthropicModels } from './anthropic-models.ts';

it.each([
  [{ apiKey: 'key' }, { 'x-api-key': 'key' }],
  [{ oauthAccessToken: 'token' }, { authorization: 'Bearer token', 'anthropic-beta': 'oauth-2025-04-20' }],
])('asks for the models with %j', async (credentials, headers) => {
  const fake = await startFakeAnthropic();
  onTestFinished(() => fake.close());
  const connection = { baseUrl: fake.url } as FetchModelsArgs['connection'];
  const { models } = await fetchAnthropicModels({ connection, credentials, timeoutMs: 5000 } as FetchModelsArgs);
  expect(models.map(({ id }) => id)).toContain('claude-opus-4-8');
  // A subset match: headers beyond the expected ones don't fail it.
  expect(fake.requests[0]?.headers).toMatchObject(headers);
});
