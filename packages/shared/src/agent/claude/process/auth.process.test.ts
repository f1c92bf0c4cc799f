/*
 * Runs agents and connection checks against local servers and judges them by the requests that
 * arrive there; where no process is needed, it calls `ClaudeAuth` or `connectionSettings`
 * directly. Tests with stored connections follow one order: a fresh config folder, an empty
 * config, the connection, its credential, and then `postInit` or `resolve`, which has to find them
 * in place. Wrong values are planted in the shell's variables or the user's settings, so that a
 * leak shows up as a known text in a request or an environment.
 */
import { once } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, onTestFinished, vi } from 'vitest';
import { addLlmConnection } from '../../../config/llm/llm-connection-store.ts';
import type { LlmConnection } from '../../../config/llm/llm-connections.ts';
import { HOST_MANAGED } from '../../../config/llm/auth-env.ts';
import { saveConfig } from '../../../config/storage.ts';
import { getCredentialManager } from '../../../credentials/manager.ts';
import { setPermissionMode } from '../../../permissions/mode-manager.ts';
import { testBackendConnection } from '../../backend/connection-checks.ts';
import type { BackgroundEvent } from '../../backend/types.ts';
import { validateAnthropicConnection } from '../connection-validation.ts';
import { ClaudeAuth, connectionSettings } from './auth.ts';
import { runTurn, startClaudeFixture } from '../claude-fixture.ts';

/**
 * Without an address the field is left out altogether, not stored as undefined.
 */
const connect = (slug: string, authType: LlmConnection['authType'], baseUrl?: string) =>
  addLlmConnection({ slug, name: slug, providerType: 'anthropic', authType, ...(baseUrl ? { baseUrl } : {}) });

it('sends each conversation to its own connection, whichever agent was built last', async () => {
  const claude = await startClaudeFixture();
  const other = await startFakeAnthropic();
  freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  connect('first', 'api_key_with_endpoint', claude.fake.url);
  connect('second', 'api_key_with_endpoint', other.url);
  await getCredentialManager().setLlmApiKey('first', 'key-one');
  await getCredentialManager().setLlmApiKey('second', 'key-two');
  const agents = ['first', 'second'].map((connectionSlug) =>
    claude.createAgent({ connectionSlug }, { id: connectionSlug }),
  );
  // What the user has set up for the vendor's own program must not count here.
  const settings = {
    env: { ANTHROPIC_BASE_URL: 'http://127.0.0.1:9', ANTHROPIC_AUTH_TOKEN: 'x', ANTHROPIC_API_KEY: 'z' },
    apiKeyHelper: 'echo y',
  };
  mkdirSync(join(homedir(), '.claude'), { recursive: true });
  // If this file counted, requests would go to port 9 instead of the two servers, or carry `x`,
  // `y` or `z` as their credential.
  writeFileSync(join(homedir(), '.claude/settings.json'), JSON.stringify(settings));
  // Both agents get their credentials before either takes a turn. Were these kept in the
  // environment of this process, the second agent's would have replaced the first's by the time
  // the first one speaks.
  for (const agent of agents) expect(await agent.postInit()).toEqual({ authInjected: true });
  for (const agent of agents) await runTurn(agent, 'Hello');

  rmSync(join(homedir(), '.claude/settings.json'));
  // A header that wasn't sent reads as "undefined" here, so "key-one undefined" means that the key
  // came as `x-api-key` and that there was no `authorization`. The lists also show that each
  // server got exactly one request.
  const keys = (requests: typeof other.requests) =>
    requests.map(({ headers }) => `${headers['x-api-key']} ${headers.authorization}`);
  expect([keys(claude.fake.requests), keys(other.requests)]).toEqual([['key-one undefined'], ['key-two undefined']]);
  await claude.dispose();
  await other.close();
});

// The columns are the case, the kind of sign-in, the address, and the variables expected besides
// `PATH`. The first has an address but no key, so `withSomeKey` fills in "not-needed" and the
// inherited credentials go. The second leaves `#variables` undefined, and `apply` hands the
// environment back as it came.
it.each<[string, LlmConnection['authType'], string | undefined, Record<string, string>]>([
  [
    'a server that asks for no key',
    'none',
    'http://127.0.0.1:1',
    { ANTHROPIC_BASE_URL: 'http://127.0.0.1:1', ANTHROPIC_API_KEY: 'not-needed' },
  ],
  ['the environment', 'environment', undefined, { ANTHROPIC_API_KEY: 'inherited', ANTHROPIC_AUTH_TOKEN: 'inherited' }],
])('gives a connection to %s what it needs', async (_name, authType, baseUrl, expected) => {
  freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  connect('one', authType, baseUrl);
  const auth = new ClaudeAuth('one');
  expect(await auth.resolve()).toEqual({ authInjected: true });
  const inherited = { ANTHROPIC_API_KEY: 'inherited', ANTHROPIC_AUTH_TOKEN: 'inherited', PATH: '/bin' };
  // The mark is there only where `apply` puts credentials in, not where it returns the environment
  // untouched. Taking it out lets one comparison serve both cases.
  const { CLAUDE_CODE_PROVIDER_MANAGED_BY_HOST: _managed, ...env } = auth.apply(inherited);
  expect(env).toEqual({ PATH: '/bin', ...expected });
});

it.each(['stored', 'gone'])(
  'leaves nothing of the shell that routes to an agent whose connection is %s',
  async (slug) => {
    freshConfigFolder();
    saveConfig({ workspaces: [], activeWorkspaceId: null });
    connect('stored', 'api_key');
    // For "gone", `resolve` returns early and leaves the empty object from the constructor. That
    // is not the same as undefined: `apply` still goes through `withCredentials`, which takes the
    // inherited names out. For "stored" no key was saved, and without an address `withSomeKey`
    // adds none either.
    const auth = new ClaudeAuth(slug);
    await auth.resolve();
    const names = [
      'ANTHROPIC_BASE_URL',
      'ANTHROPIC_CUSTOM_HEADERS',
      'ANTHROPIC_DEFAULT_SONNET_MODEL',
      'ANTHROPIC_UNIX_SOCKET',
      'CLAUDE_CODE_CLIENT_DATA_URL',
      'CLAUDE_CODE_SUBAGENT_MODEL',
      'CLAUDE_CODE_USE_VERTEX',
    ];
    const shell = Object.fromEntries(names.map((name) => [name, 'inherited']));
    expect(auth.apply({ ...shell, PATH: '/bin' })).toEqual({ ...HOST_MANAGED, PATH: '/bin' });
  },
);

const hostRuntime = { appRootPath: process.cwd(), isPackaged: false };

it.each<[string, (check: { apiKey: string; baseUrl: string; model: string }) => Promise<unknown>]>([
  ['a stored connection', validateAnthropicConnection],
  ['a new connection', (check) => testBackendConnection({ ...check, provider: 'anthropic', hostRuntime })],
])('tests %s with its own key and nothing of the shell', async (_name, test) => {
  const claude = await startClaudeFixture();
  onTestFinished(() => claude.dispose());
  // The first four variables carry the same text, as a token, a header, a part of the body and
  // metadata, so one search through the requests finds any of them. The last holds just '1', and
  // could be noticed only by the checks for success and for the own key.
  vi.stubEnv('ANTHROPIC_AUTH_TOKEN', 'of-the-shell');
  vi.stubEnv('ANTHROPIC_CUSTOM_HEADERS', 'x-gateway: of-the-shell');
  vi.stubEnv('CLAUDE_CODE_EXTRA_BODY', '{"gateway_key":"of-the-shell"}');
  vi.stubEnv('CLAUDE_CODE_EXTRA_METADATA', '{"gateway_user":"of-the-shell"}');
  vi.stubEnv('CLAUDE_CODE_USE_ANTHROPIC_GOOGLE_CLOUD', '1');
  const result = await test({ apiKey: 'own-key', baseUrl: claude.fake.url, model: 'claude-sonnet-5' });
  expect(result).toEqual({ success: true });
  const requests = JSON.stringify(claude.fake.requests);
  // This gives the next check its meaning: with no requests at all, the text would be "[]" and
  // contain nothing of the shell either.
  expect(requests).toContain('own-key');
  expect(requests).not.toContain('of-the-shell');
});

// JSON may begin with spaces, so this body is never wrong and never complete. One space every 50
// ms also means that the connection is never silent for long; only a limit on the whole test ends
// it, here after 3000 ms or some 60 spaces.
it('ends the test of a connection whose server answers without end', async () => {
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'application/json' });
    const timer = setInterval(() => response.write(' '), 50);
    // The timer would go on after the client has hung up, and keep the test process busy.
    response.on('close', () => clearInterval(timer));
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  // Port 0 lets the system choose a free port, which `address` can tell only once the server
  // listens.
  await once(server, 'listening');
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const result = await validateAnthropicConnection({ apiKey: 'own-key', baseUrl, model: 'claude-sonnet-5' }, 3000);
  expect(result).toMatchObject({ success: false, error: expect.stringContaining('did not answer in time') });
});

it('puts no secret on the command line', () => {
  // The same secrets go in both ways, as the agent's environment and as the caller's overrides,
  // because the settings are put together from both. Only filled secrets are held back; empty ones
  // stay in, to blank out those of the user.
  const env = { ANTHROPIC_API_KEY: 'secret', CLAUDE_CODE_OAUTH_TOKEN: 'secret' };
  expect(JSON.stringify(connectionSettings(env, env))).not.toContain('secret');
});

it("speaks with a connection's token, not with one from the user's settings", async () => {
  const claude = await startClaudeFixture();
  onTestFinished(() => claude.dispose());
  freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  connect('token', 'bearer_token', claude.fake.url);
  await getCredentialManager().setLlmApiKey('token', 'own-token');
  const file = join(homedir(), '.claude/settings.json');
  mkdirSync(join(homedir(), '.claude'), { recursive: true });
  writeFileSync(file, JSON.stringify({ env: { CLAUDE_CODE_OAUTH_TOKEN: 'x', ANTHROPIC_API_KEY: 'y' } }));
  onTestFinished(() => rmSync(file, { force: true }));
  const agent = claude.createAgent({ connectionSlug: 'token' });
  await agent.postInit();
  await runTurn(agent, 'Hello');
  // The token in the user's file would show up here as "Bearer x". Comparing the whole list also
  // rules out a further request with another credential.
  expect(claude.fake.requests.map(({ headers }) => headers.authorization)).toEqual(['Bearer own-token']);
});

it('ends a shell in the background for a renewed token, but not before the next message', async () => {
  const claude = await startClaudeFixture();
  onTestFinished(() => claude.dispose());
  freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  // Only with `oauth` does `refresh` resolve the credentials again; with another kind of sign-in
  // the renewed token would go unnoticed.
  connect('max', 'oauth', claude.fake.url);
  const agent = claude.createAgent({ connectionSlug: 'max' });
  setPermissionMode('session', 'allow-all');
  await getCredentialManager().setLlmOAuth('max', { accessToken: 'first' });
  await agent.postInit();
  // Ten minutes outlast the test, so the task is still running both when the process is started
  // ahead and when the next message comes.
  const input = { command: 'sleep 600', run_in_background: true };
  claude.fake.script({ tools: [{ name: 'Bash', input }] });
  await runTurn(agent, 'Start a server');
  await getCredentialManager().setLlmOAuth('max', { accessToken: 'renewed' });
  const ended = vi.fn<(event: BackgroundEvent) => void>();
  agent.onBackgroundEvent = ended;
  // Starting ahead leaves a process with live tasks as it is, although the stored token has
  // changed by now.
  await agent.startProcess();
  expect(ended).not.toHaveBeenCalled();
  await runTurn(agent, 'Hello');
  // This turn refreshes the token and finds that it differs from the one the process was started
  // with. A running process can't be given another, so it is ended in spite of its shell, and a
  // new one sends the last request. Earlier requests belong to the first token, hence `at(-1)`.
  expect(claude.fake.requests.at(-1)?.headers.authorization).toBe('Bearer renewed');
});
