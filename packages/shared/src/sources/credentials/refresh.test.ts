/*
 * Runs token refreshes end to end, against a test OAuth server or, for APIs with their own renewal
 * endpoint, a stubbed `fetch`. Before each test a source signs in, so that it starts with an
 * expired access token and a working refresh token in the store. Tests then go through
 * `createTokenGetter`, which decides whether a refresh is due, or through `credentials.refresh`,
 * which asks for one directly. Several of them change the store or the server while a request is
 * under way, to pin down which side wins.
 */
import { SignInServerUnreachable } from '../../auth/token-endpoint.ts';
import { startOAuthMcpServer, type OAuthMcpServer } from '@velto/test-kit/web/oauth-mcp-server';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createApiTool } from '../api-tools.ts';
import { getSourceCredentialManager } from '../credential-manager.ts';
import { addSource, freshWorkspace } from '../source-fixture.ts';
import { deleteSource, loadSourceConfig } from '../storage.ts';
import { createTokenGetter, TokenRefreshManager } from '../token-refresh-manager.ts';
import { ADDRESS_CHANGED, type LoadedSource } from '../types.ts';

const credentials = getSourceCredentialManager();
let root: string;
let server: OAuthMcpServer;
let source: LoadedSource;

beforeEach(async () => {
  root = freshWorkspace();
  server = await startOAuthMcpServer();
  source = addSource(root, { mcp: { url: server.url, authType: 'oauth' } });
  server.lifetime = 0;
  const flow = await credentials.prepareOAuth(source, { callbackPort: 1 });
  const code = (await server.consent(flow.authUrl)).searchParams.get('code')!;
  await credentials.exchangeAndStore(source, 'mcp', { ...flow, code });
  // Raised only after the exchange: the token from the sign-in has a lifetime of zero and is due
  // for refresh, while those that follow last an hour.
  server.lifetime = 3600;
  return () => {
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
    return server.close();
  };
});

test('ten sessions at once refresh an expired token once, and the next refresh works too', async () => {
  // Each getter has a manager of its own, so the single refresh can't rest on state that one
  // manager keeps to itself.
  const getters = Array.from({ length: 10 }, () => createTokenGetter(new TokenRefreshManager(credentials), source));
  expect(new Set(await Promise.all(getters.map((get) => get()))).size).toBe(1);
  await getters[0]!();
  expect(server.grants).toEqual(['authorization_code', 'refresh_token']);
  // This refresh is forced and depends on the refresh token that the first one left in the store.
  expect(await credentials.refresh(source)).toMatch(/^access-/);
});

// The second row is an API source without an `oauth` block, so it finds its endpoints by discovery
// just as the MCP source does.
test.each([
  ['client_secret_basic', (url: string) => ({ mcp: { url, authType: 'oauth' as const } })],
  ['client_secret_post', (baseUrl: string) => ({ api: { baseUrl, authType: 'oauth' as const } })],
] as const)('a server that insists on a %s gets it at every request for tokens', async (clientAuthMethod, reach) => {
  const strict = await startOAuthMcpServer({ clientAuthMethod });
  onTestFinished(strict.close);
  const secured = addSource(root, { slug: 'secured', ...reach(strict.url) });
  const flow = await credentials.prepareOAuth(secured, { callbackPort: 1 });
  const code = (await strict.consent(flow.authUrl)).searchParams.get('code')!;
  await credentials.exchangeAndStore(secured, flow.provider, { ...flow, code });
  expect(await credentials.refresh(secured)).toMatch(/^access-/);
});

test('a token that lasts only minutes serves more than one call', async () => {
  server.lifetime = 200;
  const get = createTokenGetter(new TokenRefreshManager(credentials), source);
  // The first call replaces the expired token with one that has 200 seconds left. If the margin
  // for early renewal were longer than that, the second call would refresh again and the two would
  // differ.
  expect(await get()).toBe(await get());
});

test('an API whose token is refused before its time gets a new one, once', async () => {
  const api = addSource(root, {
    slug: 'api',
    api: { baseUrl: 'https://a.example', authType: 'bearer', renewEndpoint: { path: 'renew' } },
  });
  // As after a sign-in with a clock that was a day ahead.
  await credentials.save(api, { value: 'expired', expiresAt: Date.now() + 86_400_000 });
  const asked: string[] = [];
  vi.stubGlobal('fetch', async (url: string, { headers }: RequestInit) => {
    asked.push(`${new URL(url).pathname} ${new Headers(headers).get('authorization')}`);
    if (url.endsWith('renew')) return Response.json({ access_token: 'renewed', expires_in: 3600 });
    // The renewed token is refused as well, so a second renewal would show up in `asked` if it
    // were tried.
    return new Response('', { status: 401 });
  });
  const getToken = createTokenGetter(new TokenRefreshManager(credentials), api);
  const { handler } = createApiTool({ name: 'api', baseUrl: 'https://a.example', auth: { type: 'bearer' } }, getToken);
  for (let count = 0; count < 2; count++) await handler({ path: 'items', method: 'GET' });
  // The first call makes three requests: one that is refused, the renewal, and the retry with the
  // new token. The second call makes one, since a token that was just renewed is not renewed again
  // when it is refused.
  const expected = ['/items Bearer expired', '/renew Bearer expired', '/items Bearer renewed', '/items Bearer renewed'];
  expect(asked).toEqual(expected);
});

test('an API is back at once after an outage in which its good token was refused and nobody could renew it', async () => {
  const api = addSource(root, {
    slug: 'api',
    api: { baseUrl: 'https://a.example', authType: 'bearer', renewEndpoint: { path: 'renew' } },
  });
  await credentials.save(api, { value: 'good', expiresAt: Date.now() + 86_400_000 });
  const getToken = createTokenGetter(new TokenRefreshManager(credentials), api);
  vi.stubGlobal('fetch', async () => new Response('', { status: 503 }));
  // The argument names the token that was refused, which makes the getter try a renewal although a
  // day is left. After the 503 the stored token has to stay usable, so that a call without an
  // argument still returns it.
  await expect(getToken('good')).rejects.toThrow('503');
  expect(await getToken()).toBe('good');
});

test('a refused refresh asks for a sign-in and is not tried again at once', async () => {
  server.revokeAll();
  const get = createTokenGetter(new TokenRefreshManager(credentials), source);
  await expect(get()).rejects.toThrow('Refresh returned null');
  await expect(get()).rejects.toThrow('Rate limited after recent failure');
  // One grant is the sign-in and one the refused refresh, so the second call failed without asking
  // the server.
  expect(server.grants).toHaveLength(2);
  expect(loadSourceConfig(root, 'tracker')).toMatchObject({ isAuthenticated: false, connectionStatus: 'needs_auth' });
});

test('a sign-in outlives an hour in which only a gateway answers for its provider', async () => {
  // Kept under its own name because the stub below passes other requests on; calling the global
  // would make it call itself.
  const { fetch } = globalThis;
  const gateway = async (url: string, init?: RequestInit) =>
    url.endsWith('/token') ? new Response('<h1>Service Unavailable</h1>', { status: 503 }) : fetch(url, init);
  vi.stubGlobal('fetch', gateway);
  // A 503 says nothing about the refresh token, so it must not count as a refusal: the source
  // stays signed in, and the same refresh token works once the real server answers again.
  await expect(credentials.refresh(source)).rejects.toThrow(SignInServerUnreachable);
  expect(loadSourceConfig(root, 'tracker')?.isAuthenticated).toBe(true);
  vi.stubGlobal('fetch', fetch);
  expect(await credentials.refresh(source)).toMatch(/^access-/);
});

test('no other server gets the refresh token, though the source names one for its sign-ins', async () => {
  const { fetch } = globalThis;
  const asked: string[] = [];
  // Passes requests through but swaps the token endpoint in each discovery answer, as if the
  // server had begun to name another one after the sign-in.
  vi.stubGlobal('fetch', async (url: string, init?: RequestInit) => {
    asked.push(url);
    const answer = await fetch(url, init);
    if (!url.includes('.well-known')) return answer;
    return Response.json({ ...((await answer.json()) as object), token_endpoint: 'https://other.example/token' });
  });
  expect(await credentials.refresh(source)).toBeNull();
  // The real token address and the swapped one both contain `token`, so an empty list shows that
  // neither was asked.
  expect(asked.filter((url) => url.includes('token'))).toEqual([]);
  expect(loadSourceConfig(root, 'tracker')).toMatchObject({
    connectionError: ADDRESS_CHANGED.words,
    said: ADDRESS_CHANGED.said,
  });
});

test.each(['answered', 'refused'])('a sign-in during a refresh that is %s wins', async (outcome) => {
  if (outcome === 'refused') server.revokeAll();
  // The hook saves a token while the refresh request is in flight, so the outcome arrives when the
  // store has already changed. Neither new tokens nor a refusal may then overwrite `newer` or mark
  // the source as signed out.
  server.beforeTokens = () => credentials.save(source, { value: 'newer' });
  expect(await credentials.refresh(source)).toBe('newer');
  expect(await credentials.load(source)).toMatchObject({ value: 'newer' });
  expect(loadSourceConfig(root, 'tracker')?.isAuthenticated).toBe(true);
});

// The rows hold functions because the table is built before `beforeEach` has set `source` and
// `root`.
test.each([
  ['a sign-out', () => credentials.signOut(source)],
  ['deleting', async () => deleteSource(root, 'tracker')],
])('a refresh does not undo %s', async (_name, change) => {
  server.beforeTokens = change;
  expect(await credentials.refresh(source)).toBeNull();
  expect(await credentials.load(source)).toBeNull();
});

test('a sign-out while a sign-in is being saved wins', async () => {
  const flow = await credentials.prepareOAuth(source, { callbackPort: 1 });
  const code = (await server.consent(flow.authUrl)).searchParams.get('code')!;
  // Taken before the spy replaces it, so the mock can run the real method; `apply` gives it back
  // its `this`.
  const { save } = credentials;
  let signedOut: Promise<void> | undefined;
  vi.spyOn(credentials, 'save').mockImplementation((...given) => {
    const saved = save.apply(credentials, given);
    // Starts when the save has begun but nobody has awaited it yet, which puts the sign-out in the
    // middle of `exchangeAndStore`.
    signedOut = credentials.signOut(source);
    return saved;
  });
  await expect(credentials.exchangeAndStore(source, 'mcp', { ...flow, code })).rejects.toThrow('You signed out');
  await signedOut;
  expect(await credentials.load(source)).toBeNull();
  expect(loadSourceConfig(root, 'tracker')?.isAuthenticated).toBe(false);
});

test('a sign-in without a window runs through its own listener', async () => {
  // Plays the browser: `consent` gives the redirect address, and fetching that delivers the code
  // to the waiting listener.
  const openUrl = async (url: string) => fetch(await server.consent(url));
  expect(await credentials.authenticate(source, { onStatus() {}, onError() {}, openUrl })).toEqual({ success: true });
  expect(await credentials.getToken(source)).toBe(server.secrets.at(-2));
});

test("an API's own endpoint renews its token, which stays out of the reason of a refusal", async () => {
  // The placeholder sits in nested arrays to show that substitution reaches every depth. The token
  // `a$&b` holds `$&`, which a replacement string would expand to the matched text, giving
  // `a{{token}}b`.
  const renewEndpoint = { path: 'renew', body: { old: [['{{token}}']] }, fallbackTtlSecs: 600 };
  const api = addSource(root, {
    slug: 'api',
    api: { baseUrl: 'https://a.example/v2', authType: 'bearer', renewEndpoint },
  });
  await credentials.save(api, { value: 'a$&b' });
  const fetch = vi.fn(async () => Response.json({ access_token: 'renewed' }));
  vi.stubGlobal('fetch', fetch);
  expect(await credentials.refresh(api)).toBe('renewed');
  expect(fetch).toHaveBeenCalledWith(
    'https://a.example/v2/renew',
    expect.objectContaining({ body: '{"old":[["a$&b"]]}' }),
  );
  // By now `renewed` is the stored token, so it is the text that has to be masked in the refusal.
  fetch.mockResolvedValue(new Response('Bad token renewed', { status: 401 }));
  expect(await credentials.refresh(api)).toBeNull();
  expect(loadSourceConfig(root, 'api')?.connectionError).toMatch(/returned 401: Bad token \[token\]$/);
});
