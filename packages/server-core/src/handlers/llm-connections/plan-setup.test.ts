import type { LegacyConfig } from '@velto/shared/config/llm/legacy-types';
import { migrateConnections } from '@velto/shared/config/llm/migrations';
import { registerPiModelResolver, type LlmConnection } from '@velto/shared/config/llm/llm-connections';
import { installPiModelResolver } from '@velto/shared/config/models/models-pi';
import type { LlmConnectionSetup } from '@velto/shared/protocol/llm-connections';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { planSetup, type SetupSituation } from './plan-setup.ts';
import { createBuiltInConnection } from './templates.ts';

beforeAll(installPiModelResolver);
afterAll(() => registerPiModelResolver(() => []));

const plan = (setup: LlmConnectionSetup, situation: Partial<SetupSituation> = {}) =>
  planSetup(setup, { stored: null, hasStoredKey: false, hasCompatBackend: true, ...situation });

const OWN = 'https://own.example/v1';
const LOCAL = 'http://localhost:11434/v1';
const models = ['m1', 'm2'];
const messages = { api: 'anthropic-messages' } as const;
const completions = { api: 'openai-completions' } as const;
const BEARER = { authType: 'bearer_token' };

const stored = (more: Partial<LlmConnection> = {}): LlmConnection => ({
  ...createBuiltInConnection('anthropic-api'),
  ...more,
});
const storedEndpoint = stored({
  providerType: 'pi_compat',
  authType: 'api_key_with_endpoint',
  baseUrl: OWN,
  customEndpoint: messages,
  piAuthProvider: 'anthropic',
  models,
  defaultModel: 'm1',
});

test.each<[string, LlmConnectionSetup, object]>([
  ['a new key', { slug: 'anthropic-api-2' }, { providerType: 'anthropic', name: 'Anthropic (API Key) 2' }],
  [
    "an own server, which speaks Anthropic's protocol",
    { slug: 'anthropic-api', baseUrl: ` ${OWN} `, models },
    { providerType: 'pi_compat', baseUrl: OWN, customEndpoint: messages, defaultModel: 'm1' },
  ],
  [
    'a keyless model on this machine',
    { slug: 'anthropic-api', baseUrl: LOCAL, customEndpoint: completions, models },
    { authType: 'none', name: 'Local Model', customEndpoint: completions },
  ],
  [
    'a model on this machine with a key',
    { slug: 'anthropic-api', baseUrl: LOCAL, customEndpoint: completions, models, credential: 'k' },
    { authType: 'api_key_with_endpoint', piAuthProvider: 'openai' },
  ],
  [
    'a server of its own, after which it is named',
    { slug: 'pi-api-key', baseUrl: OWN, customEndpoint: completions, models },
    { authType: 'api_key_with_endpoint', name: 'own.example' },
  ],
  [
    'an endpoint without an address, which counts for nothing',
    { slug: 'anthropic-api', baseUrl: ' ', customEndpoint: completions },
    { providerType: 'anthropic', authType: 'api_key' },
  ],
  [
    'a provider of the library',
    { slug: 'pi-api-key', piAuthProvider: 'openai' },
    { name: 'OpenAI', defaultModel: 'pi/gpt-5.6-sol', modelSelectionMode: 'automaticallySyncedFromProvider' },
  ],
  [
    'models of the own choice',
    { slug: 'pi-api-key', piAuthProvider: 'groq', models: ['a', 'pi/b'], modelSelectionMode: 'userDefined3Tier' },
    { models: ['pi/a', 'pi/b'], defaultModel: 'pi/a', modelSelectionMode: 'userDefined3Tier' },
  ],
  [
    'a pasted access token',
    { slug: 'claude-max', anthropicAuthType: 'bearer_token', credential: 't' },
    { providerType: 'anthropic', authType: 'bearer_token' },
  ],
  [
    'an access token pasted where a key is asked for',
    { slug: 'anthropic-api', baseUrl: null, credential: 'sk-ant-oat-t' },
    { providerType: 'anthropic', authType: 'bearer_token' },
  ],
])('%s', (_case, setup, expected) => {
  const { connection, isNew } = plan(setup);
  expect(isNew).toBe(true);
  expect(connection).toMatchObject(expected);
  expect(Object.values(connection)).not.toContain(null);
});

test.each<[string, LlmConnection, Omit<LlmConnectionSetup, 'slug'>, object]>([
  ['nothing given', stored(), {}, {}],
  [
    'an own server for a key of the provider',
    stored(),
    { baseUrl: OWN, models, defaultModel: 'm2' },
    { providerType: 'pi_compat', authType: 'api_key_with_endpoint', customEndpoint: messages, defaultModel: 'm2' },
  ],
  [
    'the own server given up: neither its address nor its protocol may stay',
    storedEndpoint,
    { baseUrl: '', piAuthProvider: 'openai' },
    { providerType: 'pi', authType: 'api_key', baseUrl: null, customEndpoint: null, piAuthProvider: 'openai' },
  ],
  [
    'a new key for the own server, which stays one',
    storedEndpoint,
    { baseUrl: storedEndpoint.baseUrl, credential: 'k' },
    { providerType: 'pi_compat', authType: 'api_key_with_endpoint', customEndpoint: storedEndpoint.customEndpoint },
  ],
  [
    "Claude's own server again",
    stored({ baseUrl: OWN, models }),
    { baseUrl: null, models: null, defaultModel: null },
    { baseUrl: null, authType: 'api_key', defaultModel: 'claude-opus-5' },
  ],
  [
    'a sign-in in place of a pasted token',
    stored({ authType: 'bearer_token' }),
    { oauthIdentity: { account: { uuid: 'u', emailAddress: 'e' } } },
    { authType: 'oauth', oauthAccountUuid: 'u', oauthAccountEmail: 'e' },
  ],
  ['an edit that leaves a pasted token as it is', stored({ authType: 'bearer_token' }), { baseUrl: null }, BEARER],
  [
    'a new token for a pasted one',
    stored({ authType: 'bearer_token' }),
    { baseUrl: null, credential: 'sk-ant-oat-t' },
    BEARER,
  ],
  [
    'a key in place of a pasted token',
    stored({ authType: 'bearer_token' }),
    { baseUrl: null, credential: 'sk-ant-api-k' },
    { authType: 'api_key' },
  ],
  [
    'another server, which must not go by the name of the old one',
    { ...storedEndpoint, name: 'own.example' },
    { baseUrl: 'https://app.manifest.build/v1', customEndpoint: messages, models, defaultModel: 'm1' },
    { name: 'Manifest' },
  ],
])('changes a stored connection: %s', (_case, connection, setup, expected) => {
  const { updates, isNew } = plan({ slug: connection.slug, ...setup }, { stored: connection });
  expect(isNew).toBe(false);
  expect(updates).toMatchObject(expected);
  if (Object.keys(expected).length === 0) expect(updates).toEqual({});
});

test('a name of the user stays on another server', () => {
  const mine = { ...storedEndpoint, name: 'Mine' };
  const setup = { slug: mine.slug, baseUrl: 'https://other.example', customEndpoint: messages, models };
  expect(plan(setup, { stored: mine }).connection.name).toBe('Mine');
});

test('an edit without a key keeps the key of a local server, but gives it to no other', () => {
  const local = { ...storedEndpoint, baseUrl: LOCAL };
  const edit = { slug: local.slug, customEndpoint: completions };
  const situation = { stored: local, hasStoredKey: true };
  expect(plan({ ...edit, baseUrl: LOCAL }, situation).connection.authType).toBe('api_key_with_endpoint');
  expect(plan({ ...edit, baseUrl: 'http://localhost:1' }, situation).connection.authType).toBe('none');
});

test('without a backend for other endpoints, Claude serves those of its own protocol', () => {
  const setup = { slug: 'anthropic-api', baseUrl: OWN, customEndpoint: messages };
  const { connection } = plan(setup, { hasCompatBackend: false });
  expect(connection).toMatchObject({ providerType: 'anthropic', authType: 'api_key', baseUrl: OWN });
});

test.each<[LlmConnectionSetup, string]>([
  [{ slug: 'unknown-provider' }, 'Unknown built-in connection slug: unknown-provider.'],
  [{ slug: 'anthropic-api', baseUrl: OWN }, 'Default model is required for compatible endpoints.'],
  [{ slug: 'anthropic-api', models, defaultModel: 'm3' }, 'Default model "m3" is not in the provided model list.'],
])('refuses %j', (setup, message) => expect(() => plan(setup)).toThrow(message));

test.each([
  ['us-west-2', ['us', 'eu', 'global']],
  ['eu-west-1', ['eu', 'global']],
  ['ap-south-1', ['global', 'eu']],
])("Bedrock's models follow a change of region to %s", (awsRegion, prefixes) => {
  const profile = (prefix: string) => `pi/${prefix}.anthropic.claude-sonnet-4-6`;
  const kept = {
    piAuthProvider: 'amazon-bedrock',
    models: ['us', 'eu', 'global'].map(profile),
    defaultModel: profile('us'),
  };
  const before = stored({ ...kept, providerType: 'pi', awsRegion: 'us-east-1' });
  const { connection } = plan({ ...kept, slug: before.slug, awsRegion }, { stored: before });
  expect(connection).toMatchObject({ models: prefixes.map(profile), defaultModel: profile(prefixes[0]!) });
});

test.each([
  ['a profile of an account at Bedrock', 'arn:aws:bedrock:eu-west-1:1:profile/x', { piAuthProvider: 'amazon-bedrock' }],
  ['a model of this week', 'lab/newest', { piAuthProvider: 'openrouter' }],
  ['a model behind a proxy', 'corp-model', { piAuthProvider: 'openai', baseUrl: OWN }],
])('%s, which no list has, stays the chosen model at the next start', (_case, model, where) => {
  const { connection } = plan({ slug: 'pi-api-key', models: [model], defaultModel: model, ...where });
  const config = { workspaces: [], llmConnections: [connection] } as unknown as LegacyConfig;
  migrateConnections(config);
  expect(config.llmConnections).toMatchObject([{ models: [`pi/${model}`], defaultModel: `pi/${model}` }]);
  expect(connection.modelSelectionMode).toBe('userDefined3Tier');
});
