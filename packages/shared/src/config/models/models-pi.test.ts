import { afterEach, describe, expect, test } from 'vitest';
import {
  findSmallModel,
  getDefaultModelForConnection,
  getDefaultModelsForConnection,
  registerPiModelResolver,
} from '../llm/llm-connections.ts';
import {
  getAllPiModels,
  getPiApiKeyProviders,
  getPiModelsForAuthProvider,
  getPiProviderBaseUrl,
  getPiProviderModels,
  installPiModelResolver,
  isExcludedPiModel,
  piModelToDefinition,
} from './models-pi.ts';
import { providerLibrary } from './provider-library.ts';

afterEach(() => registerPiModelResolver(() => []));

const library = { contextWindow: 1000, reasoning: true, cost: { input: 1, output: 2 } };

test.each([
  ['Claude Opus 4.8 (Bedrock US)', 'US)'],
  ['GPT-5 mini', 'GPT-5 mini'],
])('%s is short for itself as %s', (name, shortName) => {
  const definition = piModelToDefinition({ id: 'm', name, ...library });
  expect(definition).toMatchObject({ id: 'pi/m', name, shortName, supportsThinking: true });
});

test('hides what cannot be used', () => {
  const hidden = ['gpt-4o-mini', 'gpt-4.1', 'PI/Claude-Opus-4.6', 'codex-mini-latest'];
  expect(hidden.every(isExcludedPiModel)).toBe(true);
  expect(['o4-mini', 'GPT-4o', 'gpt-5'].some(isExcludedPiModel)).toBe(false);
  const bedrock = getPiModelsForAuthProvider('amazon-bedrock').map((model) => model.id);
  expect(bedrock).toContain('pi/us.anthropic.claude-opus-4-8');
  expect(bedrock.filter((id) => id.startsWith('pi/anthropic.claude-'))).toEqual([]);
  expect(getAllPiModels().map((model) => model.id)).toContain('pi/anthropic.claude-opus-4-8');
  expect(getPiModelsForAuthProvider('no-such-provider')).toEqual([]);
  expect(getPiProviderBaseUrl('no-such-provider')).toBeUndefined();
});

test('offers providers that take a key, the well-known ones first', () => {
  const keys = getPiApiKeyProviders().map((provider) => provider.key);
  expect(keys.slice(0, 3)).toEqual(['anthropic', 'google', 'openai']);
  expect(keys.filter((key) => ['github-copilot', 'openai-codex', 'google-vertex'].includes(key))).toEqual([]);
  expect(getPiProviderBaseUrl('openai')).toBe('https://api.openai.com/v1');
});

test('shows the dearest and the cheapest models of a large provider', () => {
  installPiModelResolver();
  const { models, totalCount, suggested } = getPiProviderModels('openrouter');
  expect(totalCount).toBeGreaterThan(100);
  expect(models.length).toBeLessThanOrEqual(23);
  expect(models.map(({ id }) => id)).toEqual(expect.arrayContaining(suggested!));
  expect(suggested?.[0]).toBe('pi/anthropic/claude-sonnet-5');
  expect(models.map((model) => model.costInput)).toEqual(
    models.map((model) => model.costInput).toSorted((a, b) => b - a),
  );
  expect(models.every((model) => model.id.startsWith('pi/'))).toBe(true);
  const few = getPiProviderModels('xai');
  expect(few.models).toHaveLength(few.totalCount);
  expect(getPiProviderModels('no-such-provider')).toEqual({ models: [], totalCount: 0 });
});

describe('default models', () => {
  test.each([
    ['anthropic', 'pi/claude-opus-4-8'],
    ['openai', 'pi/gpt-5.6-sol'],
    ['google', 'pi/gemini-3.6-flash'],
    ['kimi-coding', 'pi/kimi-for-coding'],
    ['github-copilot', 'pi/claude-sonnet-4.6'],
    ['azure', 'pi/gpt-5.6-sol'],
    ['vercel-ai-gateway', 'pi/anthropic/claude-sonnet-5'],
    ['huggingface', 'pi/zai-org/GLM-5.3'],
  ])('of %s begin with %s', (provider, id) => {
    installPiModelResolver();
    expect(getDefaultModelForConnection('pi', provider)).toBe(id);
  });

  test('rank Bedrock profiles like the models behind them', () => {
    const ids = ['pi/other', 'pi/us.anthropic.claude-haiku-4-5-20251001-v1:0', 'pi/eu.anthropic.claude-opus-4-7'];
    registerPiModelResolver(() => ids.map((id) => piModelToDefinition({ id: id.slice(3), name: id, ...library })));
    const ranked = getDefaultModelsForConnection('pi', 'amazon-bedrock').map((model) => model.id);
    expect(ranked).toEqual([ids[2], ids[1], ids[0]]);
  });

  test('cost no fortune with any provider', () => {
    installPiModelResolver();
    const priceOf = (provider: string) => getDefaultModelsForConnection('pi', provider)[0]?.price ?? 0;
    const dear = providerLibrary()
      .getBuiltinProviders()
      .filter((provider) => priceOf(provider) >= 35);
    expect(dear).toEqual([]);
  });

  test('are none in a window, where nobody can ask the library', () => {
    expect(getDefaultModelForConnection('pi', 'openai')).toBeUndefined();
  });
});

test.each([
  ['anthropic', undefined, /haiku/],
  ['pi', 'google', /flash/],
  ['pi', 'openai', /mini/],
  ['pi', 'openai-codex', /luna/],
  ['pi', 'amazon-bedrock', /haiku/],
  ['pi', 'groq', /gpt-oss-20b/],
])('the small model of %s %s is really a small one', (providerType, piAuthProvider, expected) => {
  installPiModelResolver();
  const models = getDefaultModelsForConnection(providerType, piAuthProvider);
  expect(findSmallModel({ providerType: providerType as 'pi', piAuthProvider, models })).toMatch(expected);
});

test.each(['us', 'eu', 'global'])(
  'small jobs of a Bedrock connection in "%s" stay in that part of the world',
  (region) => {
    installPiModelResolver();
    const models = getDefaultModelsForConnection('pi', 'amazon-bedrock');
    const defaultModel = `pi/${region}.anthropic.claude-opus-4-8`;
    const small = findSmallModel({ providerType: 'pi', piAuthProvider: 'amazon-bedrock', models, defaultModel });
    expect(small).toMatch(new RegExp(`^pi/(${region}|global)\\.anthropic.claude-haiku`));
  },
);

test('no small job goes to a dearer model than the chat itself', () => {
  installPiModelResolver();
  const dearer = providerLibrary()
    .getBuiltinProviders()
    .filter((piAuthProvider) => {
      const models = getDefaultModelsForConnection('pi', piAuthProvider);
      // As stored before there were prices in the list.
      const ids = models.map(({ id }) => id);
      const small = findSmallModel({ providerType: 'pi', piAuthProvider, models: ids });
      return (models.find(({ id }) => id === small)?.price ?? 0) > (models[0]?.price ?? Infinity);
    });
  expect(dearer).toEqual([]);
});
