import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SESSION_TOOL_REGISTRY } from '@velto/session-tools-core/tool-defs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { getSourceCredentialManager } from '../../sources/credential-manager.ts';
import { deleteSource, loadSourceConfig, loadSourceOrThrow } from '../../sources/storage.ts';
import { createClaudeContext } from './context.ts';

let root: string;
beforeEach(() => void (root = mkdtempSync(join(tmpdir(), 'source-tools-'))));
afterEach(() => {
  vi.unstubAllGlobals();
  deleteSource(root, 'shop');
  rmSync(root, { recursive: true });
});

function writeSource(config: object) {
  mkdirSync(join(root, 'sources', 'shop'), { recursive: true });
  const stored = { id: 'shop', slug: 'shop', name: 'Shop', provider: 'shop', enabled: false, ...config };
  writeFileSync(join(root, 'sources', 'shop', 'config.json'), JSON.stringify(stored));
  return loadSourceOrThrow(root, 'shop');
}

async function run(tool: string, config: object, args = {}) {
  writeSource(config);
  const onAuthRequest = vi.fn();
  const context = createClaudeContext({ sessionId: 's', workspacePath: root, onAuthRequest, onPlanSubmitted() {} });
  const { content, isError } = await SESSION_TOOL_REGISTRY.get(tool)!.handler!(context, {
    sourceSlug: 'shop',
    ...args,
  });
  return { text: content[0]!.text, isError, request: onAuthRequest.mock.calls[0]?.[0] };
}

const api = (fields = {}) => ({ type: 'api', api: { baseUrl: 'https://shop.test', authType: 'bearer', ...fields } });
const local = (env: object) => ({ type: 'mcp', mcp: { transport: 'stdio', command: 'notes-server', env } });

it.each([
  [[405, 200], '✓ API endpoint reachable', 'connected'],
  [[401], 'joins this session as soon as the user has signed in', 'connected'],
  [[404], 'Skipping activation', 'untested'],
  [[], '✗ Cannot reach API endpoint', 'failed'],
])('tests an API that answers %j', async (statuses, line, connectionStatus) => {
  vi.stubGlobal('fetch', async () => new Response(null, { status: statuses.shift() ?? 0 }));
  const { text, isError } = await run('source_test', api());
  expect(text).toContain(line);
  expect(isError).toBe(connectionStatus === 'failed');
  expect(loadSourceConfig(root, 'shop')).toMatchObject({ connectionStatus, enabled: connectionStatus === 'connected' });
});

it.each([undefined, 'bearer'])('tests a remote server with the token that sessions send it: %s', async (authType) => {
  const config = { type: 'mcp', mcp: { transport: 'http', url: 'https://shop.test/mcp', authType } };
  await getSourceCredentialManager().save(writeSource(config), { value: 'the-token' });
  const send = vi.fn(async (_url: string, _request: RequestInit) => new Response(null, { status: 401 }));
  vi.stubGlobal('fetch', send);
  await run('source_test', { ...config, isAuthenticated: true });
  expect(new Headers(send.mock.calls[0]![1].headers).get('authorization')).toBe('Bearer the-token');
});

it('leaves a source whose refresh is refused during its test waiting for a sign-in', async () => {
  const oauth = { authorizationUrl: 'https://shop.test/allow', tokenUrl: 'https://shop.test/token', clientId: 'c' };
  const config = { ...api({ authType: 'oauth', oauth }), isAuthenticated: true };
  await getSourceCredentialManager().save(writeSource(config), { value: 'old', refreshToken: 'spent', expiresAt: 1 });
  vi.stubGlobal('fetch', async () => new Response('no', { status: 401 }));
  await run('source_test', config);
  expect(loadSourceConfig(root, 'shop')).toMatchObject({
    connectionStatus: 'needs_auth',
    connectionError: expect.stringContaining('Token refresh failed'),
    lastTestedAt: expect.any(Number),
  });
});

it.each([
  ['source_oauth_trigger', api(), { sourceSlug: '..' }, "Source '..' not found."],
  ['source_oauth_trigger', api(), {}, 'is not configured for OAuth'],
  ['source_google_oauth_trigger', api(), {}, "This source has provider 'shop'."],
  ['source_slack_oauth_trigger', { type: 'mcp', provider: 'slack' }, {}, 'only works with API sources'],
  ['source_microsoft_oauth_trigger', { ...api(), provider: 'microsoft' }, {}, 'Cannot determine Microsoft service'],
  ['source_credential_prompt', api(), { mode: 'bearer', passwordRequired: true }, 'only applies to basic auth'],
  ['source_credential_prompt', local({ PORT: '80' }), { mode: 'bearer' }, 'Add them to "env"'],
])('%s refuses and asks nothing (%#)', async (tool, config, args, reason) => {
  expect(await run(tool, config, args)).toEqual({ text: expect.stringContaining(reason), isError: true });
});

it.each([
  ['source_slack_oauth_trigger', { ...api(), provider: 'slack' }, { type: 'oauth-slack', service: 'full' }],
  ['source_credential_prompt', api({ headerNames: ['A', 'B'] }), { mode: 'multi-header', headerNames: ['A', 'B'] }],
  ['source_credential_prompt', local({ PORT: '80', KEY: '' }), { mode: 'multi-header', headerNames: ['KEY'] }],
])('%s hands over its request', async (tool, config, request) => {
  expect((await run(tool, config, { mode: 'bearer' })).request).toMatchObject(request);
});

const generic = (scopes: string[]) => {
  const oauth = { authorizationUrl: 'https://shop.test/allow', tokenUrl: 'https://shop.test/token', clientId: 'c' };
  return { ...api({ authType: 'oauth', oauth: { ...oauth, scopes } }), isAuthenticated: true };
};
const slack = (slackUserScopes: string[]) => ({
  ...api({ slackUserScopes }),
  provider: 'slack',
  isAuthenticated: true,
});

it.each([
  ['source_oauth_trigger', generic, 'refreshed successfully'],
  ['source_slack_oauth_trigger', slack, 'already authenticated'],
])('%s asks for a new sign-in once the source wants more than the user has agreed to', async (tool, wanting, kept) => {
  const tokens = { access_token: 'new', refresh_token: 'next', expires_in: 3600 };
  vi.stubGlobal('fetch', async () => Response.json({ ...tokens, ok: true, authed_user: tokens }));
  const source = writeSource(wanting(['read', 'search']));
  const flow = {
    code: 'c',
    codeVerifier: '',
    tokenEndpoint: 'https://shop.test/token',
    clientId: 'c',
    redirectUri: '',
  };
  const credentials = getSourceCredentialManager();
  await credentials.exchangeAndStore(source, credentials.detectProvider(source), flow);
  expect((await run(tool, wanting(['read']))).text).toContain(kept);
  expect((await run(tool, wanting(['read', 'write']))).text).toContain('Opening browser');
});
