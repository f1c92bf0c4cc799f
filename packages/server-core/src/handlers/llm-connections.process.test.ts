import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { updateLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { installPiModelResolver } from '@velto/shared/config/models/models-pi';
import { registerPiModelResolver, type LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { saveConfig } from '@velto/shared/config/storage';
import type { ConnectionActionResult, DeviceCodeNotice } from '@velto/shared/protocol/llm-connections';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeAuthServer, type FakeAuthServer } from '@velto/test-kit/web/fake-auth-server';
import type { FakeModelServer } from '@velto/test-kit/models/fake-model-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { storedTexts } from '@velto/test-kit/stored-texts';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { getModelRefreshService, initModelRefreshService, setFetcherPlatform } from '../models/index.ts';
import { createHeadlessPlatform } from '../platform/headless.ts';
import { WsRpcClient } from '../transport/ws-rpc-client.ts';
import { WsRpcServer } from '../transport/ws-rpc-server.ts';
import { registerLlmConnectionsHandlers } from './llm-connections.ts';
import { registerOnboardingHandlers } from './onboarding.ts';

let server: WsRpcServer;
let client: WsRpcClient;
let anthropic: FakeModelServer;
let openai: FakeModelServer;
let auth: FakeAuthServer;
let folder: string;

const sessionManager = {
  reinitializeAuth: vi.fn(async () => {}),
  refreshConnectionRuntime: vi.fn(async () => {}),
  broadcastLlmConnectionsChanged: vi.fn(),
};
/** Every log line and every answer that carries no secret by design. */
const said: string[] = [];
const log = (...values: unknown[]) => void said.push(values.map((value) => JSON.stringify(value)).join(' '));
const logger = { info: log, warn: log, error: log, debug: log };

const newClient = () => new WsRpcClient(`ws://127.0.0.1:${server.port}`, { autoReconnect: false, webContentsId: 1 });
async function call<T = ConnectionActionResult>(channel: string, ...args: unknown[]): Promise<T> {
  const answer = (await client.invoke(channel, ...args)) as T;
  if (channel !== 'onboarding:exchangeClaudeCode' && channel !== 'llmConnections:getApiKey') log(answer);
  return answer;
}
const list = () => call<LlmConnectionWithStatus[]>('llmConnections:list');
const OK = { success: true };

beforeAll(async () => {
  [anthropic, openai, auth] = await Promise.all([startFakeAnthropic(), startFakeOpenAi(), startFakeAuthServer()]);
  installPiModelResolver();
  const platform = { ...createHeadlessPlatform(), logger };
  setFetcherPlatform(platform);
  initModelRefreshService();
  server = new WsRpcServer({ requireAuth: false, localListener: true });
  registerLlmConnectionsHandlers(server, { sessionManager, platform });
  registerOnboardingHandlers(server, { platform });
  await server.listen();
  client = newClient();
});
afterAll(async () => {
  registerPiModelResolver(() => []);
  getModelRefreshService().stopAll();
  client.destroy();
  await Promise.all([server.close(), anthropic.close(), openai.close(), auth.close()]);
});
beforeEach(() => {
  folder = freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  for (const [name, value] of Object.entries(auth.env)) vi.stubEnv(name, value);
  // What the user's shell names is no connection's address.
  vi.stubEnv('ANTHROPIC_BASE_URL', 'http://127.0.0.1:9');
  vi.stubGlobal('fetch', auth.fetch);
});

async function signInToClaude() {
  await call('onboarding:startClaudeOAuth');
  const { identity } = await call<{ identity: object }>('onboarding:exchangeClaudeCode', 'code#state', 'claude-max');
  return { oauthIdentity: identity };
}

async function signInToChatGpt() {
  const { flowId, state } = await call<{ flowId: string; state: string }>('chatgpt:startOAuth', 'chatgpt-plus');
  expect(await call('chatgpt:completeOAuth', { flowId, state, code: 'code' })).toEqual(OK);
  return {};
}

const signInWithDevice =
  (pushed: string, channel: string, ...args: string[]) =>
  async () => {
    const notices: DeviceCodeNotice[] = [];
    const unsubscribe = client.on(pushed, (notice) => {
      notices.push(notice as DeviceCodeNotice);
      auth.decideDevice('approved');
    });
    expect(await call(channel, ...args)).toEqual(OK);
    unsubscribe();
    expect(notices).toEqual([{ userCode: 'ABCD-1234', verificationUri: 'https://auth.example/device' }]);
    return {};
  };

async function installCursor() {
  const binary = join(homedir(), '.local', 'bin', 'cursor-agent');
  mkdirSync(dirname(binary), { recursive: true });
  writeFileSync(binary, '#!/bin/sh\necho "Available models"\necho "auto - Auto (default)"\necho "gpt-6 - GPT-6"\n');
  chmodSync(binary, 0o755);
  expect(await call('llmConnections:isCursorInstalled')).toEqual({ installed: true });
  return {};
}

const endpoint = (api: string) => ({ customEndpoint: { api }, models: ['fake-small'], defaultModel: 'fake-small' });
const iamCredentials = { accessKeyId: 'AKIAFAKE', secretAccessKey: 'secret-iam', sessionToken: 'secret-session' };

/** One connection of each kind: its setup, what must come before it, and what it is afterwards. */
const KINDS: [slug: string, setup: () => object, before: () => Promise<object>, kind: object][] = [
  [
    'anthropic-api',
    () => ({ credential: 'secret-anthropic' }),
    async () => ({}),
    { providerType: 'anthropic', authType: 'api_key' },
  ],
  ['claude-max', () => ({}), signInToClaude, { authType: 'oauth', oauthAccountEmail: 'user@example.com' }],
  [
    'claude-max-2',
    () => ({ credential: 'sk-ant-oat-secret-bearer', anthropicAuthType: 'bearer_token' }),
    async () => ({}),
    { providerType: 'anthropic', authType: 'bearer_token', name: 'Claude Max 2' },
  ],
  [
    'pi-api-key',
    () => ({ credential: 'secret-pi', piAuthProvider: 'google' }),
    async () => ({}),
    { providerType: 'pi', authType: 'api_key', name: 'Google AI Studio', defaultModel: 'pi/gemini-3.6-flash' },
  ],
  [
    'pi-api-key-2',
    () => ({ iamCredentials, awsRegion: 'eu-west-1', ...bedrock('iam_credentials') }),
    async () => ({}),
    { authType: 'iam_credentials', defaultModel: 'pi/eu.anthropic.claude-opus-4-8' },
  ],
  [
    'pi-api-key-3',
    () => ({ awsRegion: 'eu-west-1', ...bedrock('environment') }),
    async () => ({}),
    { providerType: 'pi', authType: 'environment', awsRegion: 'eu-west-1' },
  ],
  ['chatgpt-plus', () => ({}), signInToChatGpt, { authType: 'oauth', piAuthProvider: 'openai-codex' }],
  [
    'github-copilot',
    () => ({}),
    signInWithDevice('llmConnections:copilotDeviceCode', 'llmConnections:startCopilotOAuth', 'github-copilot'),
    { authType: 'oauth', models: [expect.objectContaining({ id: 'claude-sonnet-5' })] },
  ],
  [
    'grok-x',
    () => ({}),
    signInWithDevice('llmConnections:piOAuthDeviceCode', 'llmConnections:startPiOAuth', 'xai', 'grok-x'),
    { authType: 'oauth', piAuthProvider: 'xai' },
  ],
  [
    'kimi-code',
    () => ({}),
    signInWithDevice('llmConnections:piOAuthDeviceCode', 'llmConnections:startPiOAuth', 'kimi-coding', 'kimi-code'),
    { authType: 'oauth', piAuthProvider: 'kimi-coding' },
  ],
  [
    'anthropic-api-2',
    () => ({ credential: 'secret-compat', baseUrl: openai.url, ...endpoint('openai-completions') }),
    async () => ({}),
    { providerType: 'pi_compat', authType: 'api_key_with_endpoint', piAuthProvider: 'openai' },
  ],
  [
    'anthropic-api-3',
    () => ({ baseUrl: openai.url, ...endpoint('openai-completions') }),
    async () => ({}),
    { providerType: 'pi_compat', authType: 'none', name: 'Local Model' },
  ],
  [
    'cursor-cli',
    () => ({}),
    installCursor,
    { authType: 'none', defaultModel: 'auto', models: [{ id: 'auto' }, { id: 'gpt-6' }] },
  ],
];

function bedrock(bedrockAuthMethod: string) {
  const models = ['claude-opus-4-8', 'claude-sonnet-5'];
  return { piAuthProvider: 'amazon-bedrock', bedrockAuthMethod, models, defaultModel: models[0] };
}

test.each(KINDS)('%s is set up, tested, edited, made the default and deleted', async (slug, setup, before, kind) => {
  said.length = 0;
  auth.decideDevice('access_denied');
  const signedIn = await before();
  await call('llmConnections:setup', { slug: 'anthropic-api-9', credential: 'x' });
  expect(await call('llmConnections:setup', { slug, ...setup(), ...signedIn })).toEqual(OK);

  const stored = (await list()).find((connection) => connection.slug === slug)!;
  expect(stored).toMatchObject({ ...kind, isAuthenticated: true, isDefault: false });
  // Without an address of its own the test would ask the real provider.
  const keys = getCredentialManager();
  const [key, signIn] = [await keys.getLlmApiKey(slug), await keys.getLlmOAuth(slug)];
  if (stored.providerType === 'anthropic') updateLlmConnection(slug, { baseUrl: anthropic.url });
  if (stored.piAuthProvider === 'google') {
    updateLlmConnection(slug, { baseUrl: openai.url, customEndpoint: { api: 'openai-completions' } });
  }
  if (key) await keys.setLlmApiKey(slug, key);
  if (signIn) await keys.setLlmOAuth(slug, signIn);
  const isUntried = stored.authType === 'oauth' || (stored.providerType === 'pi' && stored.authType !== 'api_key');
  expect(await call('llmConnections:test', slug)).toEqual(isUntried ? { ...OK, isUntried } : OK);
  expectNoSecretInClear();

  expect(await call('llmConnections:save', { slug, name: 'Renamed' })).toEqual(OK);
  expect(await call('llmConnections:setDefault', slug)).toEqual(OK);
  expect((await list()).find(({ isDefault }) => isDefault)).toMatchObject({ ...kind, slug, name: 'Renamed' });

  expect(await call('llmConnections:delete', slug)).toEqual(OK);
  expect(await call('llmConnections:save', { slug, name: 'Gone' })).toMatchObject({ success: false });
  expect((await list()).map((connection) => [connection.slug, connection.isDefault])).toEqual([
    ['anthropic-api-9', true],
  ]);
  await vi.waitFor(async () => {
    const ids = await getCredentialManager().list();
    expect(await getCredentialManager().getClaudeOAuthOf(slug)).toBeNull();
    expect(ids.filter(({ connectionSlug }) => connectionSlug === slug)).toEqual([]);
  });
});

const SECRETS = ['secret-', 'access-', 'refresh-', 'id-1', 'AKIAFAKE'];

/** In the answers, the log and every file of the configuration folder. */
function expectNoSecretInClear() {
  const texts = [...said, ...storedTexts(folder)];
  expect(texts.filter((text) => SECRETS.some((secret) => text.includes(secret)))).toEqual([]);
}

test("a new connection to Claude offers the account's newest models at once, and waits for no list that doesn't come", async () => {
  const answer = { data: [{ id: 'claude-next-1', display_name: 'Claude Next' }], has_more: false };
  vi.stubGlobal('fetch', async () => Response.json(answer));
  await call('llmConnections:setup', { slug: 'anthropic-api', credential: 'key' });
  expect(await list()).toMatchObject([{ models: [{ id: 'claude-next-1' }], defaultModel: 'claude-next-1' }]);
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  expect(await call('llmConnections:setup', { slug: 'anthropic-api-2', credential: 'key' })).toEqual(OK);
});

test('Claude goes on serving a gateway that gets other models, but not another server', async () => {
  const setup = { slug: 'anthropic-api', baseUrl: 'https://gateway.example' };
  await call('llmConnections:setup', { ...setup, credential: 'key' });
  expect(await call('llmConnections:setup', { ...setup, models: ['own', 'other'], defaultModel: 'own' })).toEqual(OK);
  expect(await list()).toMatchObject([{ providerType: 'anthropic', models: ['own', 'other'], defaultModel: 'own' }]);
  await call('llmConnections:setup', { ...setup, baseUrl: 'https://other.example', defaultModel: 'own' });
  expect(await list()).toMatchObject([{ providerType: 'pi_compat' }]);
});

test.each([
  ['us-east-1', 'us'],
  ['eu-west-1', 'eu'],
  ['ap-south-1', 'global'],
])('Bedrock in %s begins with a model that is served there', async (awsRegion, prefix) => {
  const setup = { slug: 'pi-api-key', iamCredentials, awsRegion, piAuthProvider: 'amazon-bedrock' };
  expect(await call('llmConnections:setup', { ...setup, bedrockAuthMethod: 'iam_credentials' })).toEqual(OK);
  expect((await list())[0]?.defaultModel).toMatch(`pi/${prefix}.anthropic.`);
});

test('a stored key is told only to who asks for it', async () => {
  await call('llmConnections:setup', { slug: 'anthropic-api', credential: 'secret-key' });
  await call('llmConnections:setup', { slug: 'anthropic-api', credential: '••••' });
  const { authState } = await call<{ authState: { billing: object } }>('onboarding:getAuthState');
  expect(authState.billing).toMatchObject({ apiKey: '••••', claudeOAuthToken: null });
  expectNoSecretInClear();
  expect(await call('llmConnections:getApiKey', 'anthropic-api')).toBe('secret-key');
});

test("a stored key of the coding agent is tried, and its refusal doesn't repeat it", async () => {
  const setup = { slug: 'pi-api-key', credential: 'secret-refused', piAuthProvider: 'openai', baseUrl: openai.url };
  await call('llmConnections:setup', { ...setup, ...endpoint('openai-completions') });
  openai.script({ status: 401 }, { status: 400, errorMessage: 'Unknown key secret-refused' });
  const refused = { success: false, error: 'Authentication failed. Check your API key or OAuth token.' };
  expect(await call('llmConnections:test', 'pi-api-key')).toEqual(refused);
  expect(openai.requests.at(-1)?.headers.authorization).toBe('Bearer secret-refused');
  expect((await call('llmConnections:test', 'pi-api-key')).error).toContain('Unknown key ••••');
});

describe('a test before anything is saved', () => {
  const claude = { provider: 'anthropic', apiKey: 'sk-ant-api-x' };
  const own = { provider: 'pi', apiKey: 'k', piAuthProvider: 'openai', model: 'fake-small' };
  const completions = { customEndpoint: { api: 'openai-completions' } };
  const refused = { status: 401, errorMessage: 'invalid x-api-key' };
  const missing = { status: 404, errorMessage: 'The model fake-small does not exist' };

  test.each<[string, () => object, () => void, string | undefined]>([
    ['a good key', () => ({ ...claude, baseUrl: anthropic.url }), () => {}, undefined],
    ['a wrong key', () => ({ ...claude, baseUrl: anthropic.url }), () => anthropic.script(refused), 'Invalid API key'],
    ['no server', () => ({ ...claude, baseUrl: 'http://127.0.0.1:1' }), () => {}, 'Cannot connect to API server.'],
    ['no key', () => ({ provider: 'anthropic', apiKey: ' ' }), () => {}, 'API key is required'],
    ['an endpoint', () => ({ ...own, ...completions, baseUrl: openai.url }), () => {}, undefined],
    ['a local server', () => ({ ...own, ...completions, apiKey: '', baseUrl: openai.url }), () => {}, undefined],
    [
      "an endpoint's wrong key",
      () => ({ ...own, ...completions, baseUrl: openai.url }),
      () => openai.script(refused),
      'Invalid API key',
    ],
    [
      'a model that is not there',
      () => ({ ...own, ...completions, baseUrl: openai.url }),
      () => openai.script(missing),
      'Model not found — The model fake-small does not exist',
    ],
    [
      'an address without a preset',
      () => ({ provider: 'pi', apiKey: 'k', baseUrl: openai.url }),
      () => {},
      'Custom endpoint in Velto Backend mode requires selecting a provider preset.',
    ],
  ])('%s', async (_case, params, prepare, error) => {
    prepare();
    const result = await call('llmConnections:testSetup', params());
    expect(result).toMatchObject(error ? { success: false, error: expect.stringContaining(error) } : OK);
    expect(await getCredentialManager().list()).toEqual([]);
  });
});

describe('signing in', () => {
  test('with a device code ends when its own window leaves it, and stores nothing', async () => {
    auth.decideDevice('authorization_pending');
    said.length = 0;
    const signIn = call('llmConnections:startPiOAuth', 'kimi-coding', 'kimi-code');
    await vi.waitFor(() => expect(said.join()).toContain('Device code'));
    await call('llmConnections:cancelDeviceCode');
    expect(await signIn).toMatchObject({ success: false, error: 'Login cancelled' });
    expect(await getCredentialManager().list()).toEqual([]);
  });

  test('again never creates a connection, and leaves no secrets for one that is gone', async () => {
    await getCredentialManager().setLlmOAuth('claude-max', { accessToken: 'late' });
    const result = await call('llmConnections:setup', { slug: 'claude-max', updateOnly: true });
    expect(result.error).toMatch(/^Connection not found/);
    expect(await list()).toEqual([]);
    expect(await getCredentialManager().list()).toEqual([]);
  });

  test('to ChatGPT ends only where it began, and only once', async () => {
    const { flowId, state } = await call<{ flowId: string; state: string }>('chatgpt:startOAuth', 'chatgpt-plus');
    const answer = { flowId, state, code: 'code' };
    const other = newClient();
    await expect(other.invoke('chatgpt:completeOAuth', answer)).rejects.toThrow('owned by different client');
    other.destroy();
    await expect(call('chatgpt:completeOAuth', { ...answer, flowId: 'x' })).rejects.toThrow('Flow ID mismatch');
    auth.script({ status: 400, body: { error_description: 'Code expired' } });
    const refused = { success: false, error: 'Token exchange failed: 400 - Code expired' };
    expect(await call('chatgpt:completeOAuth', answer)).toEqual(refused);
    await expect(call('chatgpt:completeOAuth', answer)).rejects.toThrow('Unknown or expired');
  });

  test('with a device code ends the sign-in that still runs', async () => {
    auth.decideDevice('access_denied');
    said.length = 0;
    const first = call('llmConnections:startPiOAuth', 'kimi-coding', 'kimi-code');
    await vi.waitFor(() => expect(said.join()).toContain('Device code'));
    const second = call('llmConnections:startPiOAuth', 'xai', 'grok-x');
    expect(await first).toMatchObject({ success: false, error: 'Login cancelled' });
    expect(await second).toEqual({ success: false, error: 'xAI device authorization was denied' });
    expect((await call('llmConnections:startPiOAuth', 'groq', 'x')).error).toMatch(/^groq OAuth sign-in is unavail/);
  });
});

describe('first setup', () => {
  const needs = async () => (await call<{ setupNeeds: object }>('onboarding:getAuthState')).setupNeeds;

  test('is needed until there is a connection or the user put it off', async () => {
    expect(await needs()).toEqual({ needsBillingConfig: true, needsCredentials: false, isFullyConfigured: false });
    await call('onboarding:deferSetup');
    expect(await needs()).toMatchObject({ isFullyConfigured: true });
    await call('llmConnections:setup', { slug: 'anthropic-api' });
    expect(await needs()).toEqual({ needsBillingConfig: false, needsCredentials: true, isFullyConfigured: false });
    await call('llmConnections:setup', { slug: 'anthropic-api', credential: 'key' });
    expect(await needs()).toMatchObject({ isFullyConfigured: true });
  });

  test('is done with a keyless model on this machine', async () => {
    await call('llmConnections:setup', {
      slug: 'anthropic-api',
      baseUrl: openai.url,
      ...endpoint('openai-completions'),
    });
    expect(await needs()).toEqual({ needsBillingConfig: false, needsCredentials: false, isFullyConfigured: true });
  });

  test('refuses a Claude code that no sign-in waits for', async () => {
    await call('onboarding:clearClaudeOAuthState');
    const result = await call('onboarding:exchangeClaudeCode', 'code', 'claude-max');
    expect(result).toMatchObject({ success: false, error: 'OAuth session expired. Please start again.' });
  });
});
