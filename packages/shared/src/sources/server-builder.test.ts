/*
 * Checks the server builder together with the credential store and the records on disk: which
 * servers come out, with which headers and errors. Most tests add sources to a fresh workspace,
 * save a secret if needed and go through build; the last one drives an API tool against a stubbed
 * fetch.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createApiTool } from './api-tools.ts';
import { getSourceCredentialManager } from './credential-manager.ts';
import { getSourceServerBuilder } from './server-builder.ts';
import { addSource, freshWorkspace } from './source-fixture.ts';
import { loadSourceConfig, markSourceNeedsAuth } from './storage.ts';
import type { LoadedSource, McpSourceConfig } from './types.ts';

const credentials = getSourceCredentialManager();
const url = 'https://example.com/mcp';
let root: string;
beforeEach(() => void (root = freshWorkspace()));

/**
 * Passes no token or credential getters, so an API source can only get its stored credential here,
 * and an OAuth one would get no server.
 */
async function build(...sources: LoadedSource[]) {
  const entries = sources.map(async (source) => {
    return {
      source,
      token: await credentials.getToken(source),
      credential: await credentials.getApiCredential(source),
    };
  });
  return getSourceServerBuilder().buildAll(await Promise.all(entries));
}

test.each<[McpSourceConfig, string, Record<string, string> | undefined]>([
  [{ authType: 'bearer', headers: { authorization: 'old' } }, 'new', { Authorization: 'Bearer new' }],
  [{ authType: 'none' }, 'token', undefined],
  [{ authType: 'bearer', headerNames: ['X-A', 'X-B'] }, '{"X-A":"a","X-B":"b"}', { 'X-A': 'a', 'X-B': 'b' }],
])('the headers of %j', async (mcp, value, headers) => {
  // The three trailing slashes must go, as the result is compared with the bare url. In the first
  // row the old header has to give way although its name is in lower case.
  const source = addSource(root, { mcp: { url: `${url}///`, ...mcp }, isAuthenticated: true });
  await credentials.save(source, { value });
  expect((await build(source)).mcpServers).toEqual({ tracker: { type: 'http', url, headers } });
});

test('a typed token takes the place of an earlier sign-in', async () => {
  await credentials.save(addSource(root, { mcp: { url, authType: 'oauth' } }), { value: 'old' });
  const source = addSource(root, { mcp: { url, authType: 'bearer' } });
  // Both sources have the slug tracker, so the OAuth token is still found after the change of
  // authType, until the next save replaces it.
  expect(await credentials.getToken(source)).toBe('old');
  await credentials.save(source, { value: 'new' });
  expect(await credentials.getToken(source)).toBe('new');
});

test("a local server's secrets leave its file and still reach it", async () => {
  const env = { API_KEY: 'secret', REGION: 'eu' };
  const source = addSource(root, { mcp: { transport: 'stdio', command: 'serve', env } });
  await build(source);
  expect(loadSourceConfig(root, 'tracker')?.mcp?.env).toEqual({ API_KEY: '', REGION: 'eu' });
  expect((await build(source)).mcpServers.tracker).toMatchObject({ env });
});

test('sources that lack a sign-in leave the others usable', async () => {
  const built = await build(
    addSource(root, { slug: 'lost', mcp: { url, authType: 'oauth' }, isAuthenticated: true }),
    addSource(root, { slug: 'new', mcp: { url, authType: 'oauth' } }),
    addSource(root, { slug: 'keyless', api: { baseUrl: url, authType: 'header' }, isAuthenticated: true }),
    addSource(root, { slug: 'public', api: { baseUrl: url, authType: 'none' } }),
  );
  // Only lost is told: it is marked as signed in but has no token. The one never signed in is
  // skipped by isSourceUsable, and a missing API key gives neither a server nor an error.
  expect(built.errors).toEqual([{ sourceSlug: 'lost', error: 'Authentication required' }]);
  expect(Object.keys({ ...built.mcpServers, ...built.apiServers })).toEqual(['public']);
});

test('an API is told as failed while it refuses the key, and as connected once it takes it again', async () => {
  const api = { baseUrl: url, authType: 'bearer' } as const;
  const source = addSource(root, { slug: 'shop', api, isAuthenticated: true, connectionStatus: 'connected' });
  const { handler } = createApiTool(getSourceServerBuilder().buildApiConfig(source), 'key');
  const statusAfter = async (status: number) => {
    vi.stubGlobal('fetch', async () => new Response('', { status }));
    await handler({ path: 'orders', method: 'GET' });
    return loadSourceConfig(root, 'shop')?.connectionStatus;
  };
  // The order matters, as each call starts from the status that the one before left on disk. A 500
  // says nothing about the key, so failed stays until the 200.
  expect(await statusAfter(404)).toBe('connected');
  expect(await statusAfter(401)).toBe('failed');
  expect(await statusAfter(500)).toBe('failed');
  expect(await statusAfter(200)).toBe('connected');
  markSourceNeedsAuth(root, 'shop');
  // Once a sign-in is needed, neither answer may change that.
  for (const status of [401, 200]) expect(await statusAfter(status)).toBe('needs_auth');
  vi.unstubAllGlobals();
});
