/*
 * Checks which model list and default a connection has after a refresh, how overlapping refreshes
 * behave, and when timers run. The service is real and works on a stored config in a fresh folder;
 * the fetchers and the credentials are replaced, so one mock decides what every provider answers.
 * A test calls start before it touches the service, since that writes the connection and builds
 * the service around it.
 */
import { getLlmConnection, updateLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { registerPiModelResolver, type LlmConnection } from '@velto/shared/config/llm/llm-connections';
import { ANTHROPIC_MODELS, type ModelDefinition } from '@velto/shared/config/models';
import { saveConfig } from '@velto/shared/config/storage';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ModelFetchResult } from '@velto/shared/agent/backend/drivers/types';
import type { ModelFetcher } from './fetchers.ts';
import { ModelRefreshService } from './model-refresh-service.ts';

const model = (id: string): ModelDefinition => ({
  id,
  name: id,
  shortName: id,
  description: '',
  provider: 'x',
  contextWindow: 1,
});
/**
 * The model "old" is both the stored list and the default, so a result of "old" means that the
 * refresh left things alone.
 */
const stored = (more: Partial<LlmConnection> = {}): LlmConnection => ({
  slug: 'c',
  name: 'C',
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 1,
  models: ['old'],
  defaultModel: 'old',
  ...more,
});

const HOUR_MS = 3_600_000;

let service: ModelRefreshService;
const fetchModels = vi.fn<ModelFetcher['fetchModels']>();

function start(connection: LlmConnection) {
  saveConfig({ workspaces: [], activeWorkspaceId: null, llmConnections: [connection] });
  // The intervals mirror the real ones: an hour for a changing list, zero for a fixed one. Other
  // provider types get no fetcher.
  const fetcher = (refreshIntervalMs: number) => ({ refreshIntervalMs, fetchModels });
  service = new ModelRefreshService({ anthropic: fetcher(HOUR_MS), pi: fetcher(0) }, async () => ({ apiKey: 'k' }));
}
/**
 * Stored models may be plain ids or whole definitions; both are reduced to ids.
 */
const ids = () => getLlmConnection('c')!.models!.map((entry) => (typeof entry === 'string' ? entry : entry.id));

beforeEach(() => {
  freshConfigFolder();
  fetchModels.mockReset().mockResolvedValue({ models: [model('new'), model('newer')] });
  // The service logs to the console here, as no platform has been set.
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  service.stopAll();
  registerPiModelResolver(() => []);
  vi.useRealTimers();
});

// A row holds the changes to the stored connection, what the provider answers, and the ids and the
// default expected afterwards.
test.each<[string, Partial<LlmConnection>, ModelFetchResult | Error, string[], string | undefined]>([
  ['a new list', {}, { models: [model('new')] }, ['new'], 'new'],
  ["the server's default", {}, { models: [model('a'), model('b')], serverDefault: 'b' }, ['a', 'b'], 'b'],
  ['a default that is still there', {}, { models: [model('a'), model('old')] }, ['a', 'old'], 'old'],
  ['a failure', {}, new Error('down'), ['old'], 'old'],
  [
    'a failure without a list',
    { models: [] },
    new Error('down'),
    ANTHROPIC_MODELS.map(({ id }) => id),
    'claude-opus-5',
  ],
  ["a custom endpoint's own list", { baseUrl: 'https://own.example' }, { models: [model('new')] }, ['old'], 'old'],
  ["the provider's own address", { baseUrl: 'https://api.anthropic.com/' }, { models: [model('new')] }, ['new'], 'new'],
  ['an empty answer', {}, { models: [] }, ['old'], 'old'],
  [
    "the user's own choice",
    { providerType: 'pi', piAuthProvider: 'groq', modelSelectionMode: 'userDefined3Tier' },
    { models: [model('new')] },
    ['old'],
    'old',
  ],
  [
    "Copilot's list in spite of a choice",
    { providerType: 'pi', piAuthProvider: 'github-copilot', modelSelectionMode: 'userDefined3Tier' },
    { models: [model('new')] },
    ['new'],
    'new',
  ],
  [
    "Copilot's default, which the library calls otherwise",
    { providerType: 'pi', piAuthProvider: 'github-copilot', defaultModel: 'pi/newer' },
    { models: [model('new'), model('newer')] },
    ['new', 'newer'],
    'newer',
  ],
])('%s', async (_case, connection, answer, models, defaultModel) => {
  start(stored(connection));
  if (answer instanceof Error) fetchModels.mockRejectedValue(answer);
  else fetchModels.mockResolvedValue(answer);
  // Resolves for the failing rows too: a failed fetch is logged and leads to the stored list or
  // the built-in one.
  await service.refreshConnection('c');
  expect(ids()).toEqual(models);
  expect(getLlmConnection('c')?.defaultModel).toBe(defaultModel);
});

test('callers share one request', async () => {
  start(stored());
  await Promise.all([service.refreshConnection('c'), service.refreshNow('c'), service.refreshConnection('c')]);
  expect(fetchModels).toHaveBeenCalledTimes(1);
});

test('an answer of the provider that a connection has left is thrown away', async () => {
  start(stored());
  const { promise, resolve } = Promise.withResolvers<ModelFetchResult>();
  // Holds back just the first answer. The second request gets the default answer of "new" and
  // "newer".
  fetchModels.mockReturnValueOnce(promise);
  const early = service.refreshConnection('c');
  // Without this wait the connection could change before it is first read, and there would be no
  // outdated answer to throw away.
  await vi.waitFor(() => expect(fetchModels).toHaveBeenCalledTimes(1));
  updateLlmConnection('c', { providerType: 'pi', piAuthProvider: 'groq' });
  // Joins the refresh that is already running, so it has to get the new provider's list from that
  // one.
  const afterSetup = service.refreshNow('c');
  resolve({ models: [model('of-the-old-provider')] });
  await Promise.all([early, afterSetup]);
  // One request for the old provider and one for the new, both within the shared refresh.
  expect(fetchModels).toHaveBeenCalledTimes(2);
  expect(ids()).toEqual(['new', 'newer']);
});

describe('timers', () => {
  test('refresh a changing list again and again, once for each connection', async () => {
    vi.useFakeTimers();
    // The fake clock has to be in place before the service sets its interval.
    start(stored());
    service.startAll();
    // Shares the first request of startAll and finds its timer already there. So there is one
    // request now and a second after an hour; a doubled timer would make it three.
    await service.refreshNow('c');
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(fetchModels).toHaveBeenCalledTimes(2);
    service.stopConnection('c');
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(fetchModels).toHaveBeenCalledTimes(2);
  });

  test.each<Partial<LlmConnection>>([
    { providerType: 'pi', piAuthProvider: 'groq' },
    { providerType: 'pi_compat', authType: 'none' },
  ])('are not started for %j', async (connection) => {
    vi.useFakeTimers();
    start(stored(connection));
    service.startAll();
    await service.refreshNow('c');
    // Forgets the request of the first refresh, so that what is counted below can come only from a
    // timer.
    fetchModels.mockClear();
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    expect(fetchModels).not.toHaveBeenCalled();
  });
});
