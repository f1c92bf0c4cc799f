import { describe, expect, test } from 'vitest';
import {
  classifyAnthropicCredential,
  findSmallModel,
  isLocalConnection,
  isSessionConnectionUnavailable,
  isValidProviderAuthCombination,
  modelSupportsImages,
  resolveEffectiveConnectionSlug,
  setModelSupportsImages,
  type LlmConnection,
} from './llm-connections.ts';

const compat: LlmConnection = {
  slug: 'local',
  name: 'Local',
  providerType: 'pi_compat',
  authType: 'none',
  createdAt: 1,
  models: ['plain'],
  customEndpoint: { api: 'openai-completions' },
};

test.each([
  ['anthropic', 'bearer_token', true],
  ['anthropic', 'none', false],
  ['pi', 'environment', true],
  ['pi_compat', 'api_key', false],
  ['cursor', 'api_key', false],
  ['constructor', 'none', false],
])('%s with %s: %s', (provider, auth, valid) => expect(isValidProviderAuthCombination(provider, auth)).toBe(valid));

test.each([
  [' http://[::1]:8080 ', true],
  ['http://localhost:11434/v1', true],
  ['http://127.0.0.2', false],
  ['http://localhost.example.com', false],
  ['localhost', false],
  ['', false],
  [undefined, false],
])('the address %j is on this machine: %s', (baseUrl, local) => expect(isLocalConnection({ baseUrl })).toBe(local));

test('tells access tokens, keys and codes apart', () => {
  const kinds = ['sk-ant-oat01-x', 'sk-ant-api03-x', 'Xy12#state'].map(classifyAnthropicCredential);
  expect(kinds).toEqual(['oauth_bearer', 'api_key', 'oauth_code']);
});

describe('images', () => {
  test("a model's own switch wins over its endpoint's", () => {
    expect(modelSupportsImages(compat, 'plain')).toBe(false);
    const capable = { ...compat, customEndpoint: { api: 'openai-completions' as const, supportsImages: true } };
    expect(modelSupportsImages(capable, 'plain')).toBe(true);
    const off = setModelSupportsImages(capable, 'plain', false);
    expect(modelSupportsImages(off, 'plain')).toBe(false);
    expect(off.models).toEqual([{ id: 'plain', name: 'plain', shortName: 'plain', supportsImages: false }]);
    expect(capable.models).toEqual(['plain']);
    expect(setModelSupportsImages(capable, 'other', false)).toBe(capable);
  });
});

test('without a small model the last allowed one serves', () => {
  const models = ['big-one', 'middle', 'image-maker-image'];
  expect(findSmallModel({ ...compat, models })).toBe('middle');
  expect(findSmallModel({ ...compat, models: ['grand-pro'] })).toBe('grand-pro');
  expect(findSmallModel({ ...compat, models: [] })).toBeUndefined();
});

test("a session runs on its own connection, else the workspace's, else the default", () => {
  const listed = [{ slug: 'a' }, { slug: 'b' }, { slug: 'c', isDefault: true }];
  expect(resolveEffectiveConnectionSlug('a', 'b', listed)).toBe('a');
  expect(resolveEffectiveConnectionSlug('gone', 'b', listed)).toBe('b');
  expect(resolveEffectiveConnectionSlug(undefined, 'gone', listed)).toBe('c');
  expect(isSessionConnectionUnavailable('gone', listed)).toBe(true);
  expect(isSessionConnectionUnavailable(undefined, listed)).toBe(false);
});
