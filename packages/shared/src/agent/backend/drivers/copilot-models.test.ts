/*
 * Checks which Copilot models are offered for the various answers of the API, and what happens
 * when it gives none. The global fetch is replaced: the list of models comes from a variable that
 * each test fills, and other requests go to a fake sign-in server that runs for the whole file.
 */
import { startFakeAuthServer, type FakeAuthServer } from '@velto/test-kit/web/fake-auth-server';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { LlmConnection } from '../../../config/llm/llm-connections.ts';
import { fetchCopilotModels, getBaseUrlFromToken } from './copilot-models.ts';
import { piDriver } from './pi.ts';
import type { FetchModelsArgs } from './types.ts';

let auth: FakeAuthServer;
let models: object[];
beforeAll(async () => {
  auth = await startFakeAuthServer();
});
afterAll(() => auth.close());
// Set anew for each test, since the last one puts a failing fetch in its place.
beforeEach(() => {
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) =>
    String(request[0]).endsWith('/models') ? Response.json({ data: models }) : auth.fetch(...request),
  );
});

/**
 * Without a state the entry has no policy at all, which differs from a disabled one.
 */
const entry = (id: string, state?: string, more = {}) => ({ id, ...(state && { policy: { state } }), ...more });

test('offers what the account may use', async () => {
  const capabilities = { limits: { max_context_window_tokens: 9000 } };
  models = [
    entry('claude-sonnet-5', 'enabled', { name: 'Sonnet 5', capabilities, supported_reasoning_efforts: ['low'] }),
    entry('hidden', 'enabled', { model_picker_enabled: false }),
    entry('gpt-4o', 'enabled'),
    entry('claude-opus-4.6', 'enabled'),
    entry('off', 'disabled'),
  ];
  // One of the five is left: the others fail by the picker flag, the "gpt-4" prefix, the
  // deprecated Opus 4.6 and the policy.
  const offered = await fetchCopilotModels('github-token', 1000);
  expect(offered).toEqual([
    expect.objectContaining({ id: 'claude-sonnet-5', contextWindow: 9000, supportsThinking: true }),
  ]);
});

test('says which models are switched off instead of offering ones that will fail', async () => {
  models = ['a', 'b', 'c', 'd', 'e'].map((id) => entry(id, 'disabled'));
  // Five are counted, but only four are named before the ellipsis.
  await expect(fetchCopilotModels('github-token', 1000)).rejects.toThrow(
    '5 exist but are not enabled for it (a, b, c, d, …)',
  );
});

test("falls back to the library's list when the account's cannot be read", async () => {
  // An empty list has nothing enabled and nothing disabled, so no error is due and the library's
  // list is used.
  models = [];
  const offered = await fetchCopilotModels('github-token', 1000);
  expect(offered.every(({ id }) => id.startsWith('pi/'))).toBe(true);
  expect(getBaseUrlFromToken('tid=1;proxy-ep=proxy.business.githubcopilot.com;x=1')).toBe(
    'https://api.business.githubcopilot.com',
  );
  expect(getBaseUrlFromToken('tid=1')).toBeNull();
});

test('keeps the list that is known while the network is away', async () => {
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  const fetchModels = (models?: string[]) =>
    piDriver.fetchModels!({
      connection: { piAuthProvider: 'github-copilot', models } as LlmConnection,
      credentials: { oauthRefreshToken: 'github-token' },
      timeoutMs: 1000,
    } as FetchModelsArgs);
  // A stored list makes the network error come through; without one, the next call gets the
  // library's models.
  await expect(fetchModels(['claude-sonnet-5'])).rejects.toThrow('offline');
  expect((await fetchModels()).models).not.toEqual([]);
});
