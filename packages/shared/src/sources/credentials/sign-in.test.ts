/*
 * Takes sign-ins from the prepared address through the code exchange to stored tokens and their
 * refresh, with the providers played by stubs. `add` makes a source for a provider, and
 * `answerWith` lines up what its server will say. The last test leaves `fetch` alone, because it
 * has to reach the real listener that `authenticate` opens. Stubbed globals and environment
 * variables are removed after each test, so no answers or client settings carry over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { decodeOAuthRelayState } from '../../auth/oauth-flow.ts';
import { getSourceCredentialManager } from '../credential-manager.ts';
import { addSource, freshWorkspace } from '../source-fixture.ts';
import type { ApiSourceConfig } from '../types.ts';

const credentials = getSourceCredentialManager();
const callbackUrl = 'http://localhost:6477/callback';
const tokens = { access_token: 'a1', refresh_token: 'r1', expires_in: 3600 };
const GOOGLE = { googleService: 'drive', googleOAuthClientId: 'id', googleOAuthClientSecret: 'secret' };
const GENERIC = {
  oauth: { authorizationUrl: 'https://a.example/auth', tokenUrl: 'https://a.example/token', clientId: 'id' },
};
let root: string;

const add = (provider: string, api: Partial<ApiSourceConfig> = {}) =>
  addSource(root, { provider, api: { baseUrl: 'https://a.example', authType: 'oauth', ...api } });

/**
 * Each request takes the next answer whatever its address, so the answers must stand in the order
 * of the requests. A string is sent as it is, which allows a form-encoded answer. One request too
 * many makes `Response.json(undefined)` throw.
 */
function answerWith(...answers: unknown[]) {
  vi.stubGlobal('fetch', async () => {
    const answer = answers.shift();
    return typeof answer === 'string' ? new Response(answer) : Response.json(answer);
  });
}

beforeEach(() => {
  root = freshWorkspace();
  // Slack and Microsoft take their client from the environment, while the Google and generic
  // sources here bring theirs in the config.
  for (const name of ['SLACK_OAUTH_CLIENT_ID', 'SLACK_OAUTH_CLIENT_SECRET', 'MICROSOFT_OAUTH_CLIENT_ID']) {
    vi.stubEnv(name, 'client');
  }
});
afterEach(() => void vi.unstubAllGlobals().unstubAllEnvs());

// The last column is the refresh token that is stored after a refresh whose answer offers `r2`:
// Google's row keeps `r1`, the others take the new one. The column before it holds the account's
// label, which for Slack is the team name.
test.each([
  ['google', GOOGLE, [tokens, { email: 'a@b.c' }], 'a@b.c', 'r1'],
  ['microsoft', { microsoftService: 'teams' }, [tokens, { userPrincipalName: 'ada' }], 'ada', 'r2'],
  ['slack', {}, [{ ok: true, authed_user: tokens, team: { name: 'Team' } }], 'Team', 'r2'],
  ['custom', GENERIC, ['access_token=a1&refresh_token=r1&expires_in=3600'], undefined, 'r2'],
])('%s signs in through the relay and refreshes', async (provider, api, answers, email, refreshToken) => {
  vi.stubEnv('VELTO_WEB_APP_URL', 'https://app.example');
  const source = add(provider, api);
  const flow = await credentials.prepareOAuth(source, { callbackUrl });
  const query = new URL(flow.authUrl).searchParams;
  // OAuth wants the same redirect address in the exchange as in the authorization request, so the
  // flow has to carry what the query says.
  expect([query.get('redirect_uri'), flow.redirectUri]).toEqual(Array(2).fill('https://app.example/auth/callback'));
  // The state sent to the provider wraps the flow's own state together with the local address that
  // the relay returns to.
  expect(decodeOAuthRelayState(query.get('state')!)).toEqual({ returnTo: callbackUrl, innerState: flow.state });
  // The last answer serves the refresh; `ok` is in it because Slack marks success that way.
  answerWith(...answers, { ok: true, access_token: 'a2', refresh_token: 'r2' });
  expect(await credentials.exchangeAndStore(source, flow.provider, { ...flow, code: 'c' })).toEqual({
    success: true,
    email,
  });
  expect((await credentials.load(source))?.expiresAt).toBeGreaterThan(Date.now());
  expect(await credentials.refresh(source)).toBe('a2');
  expect(await credentials.load(source)).toMatchObject({ value: 'a2', refreshToken });
});

test('without a relay the browser comes straight back, and Slack says what it needs', async () => {
  const flow = await credentials.prepareOAuth(add('google', GOOGLE), { callbackUrl });
  expect(Object.fromEntries(new URL(flow.authUrl).searchParams)).toMatchObject({
    redirect_uri: callbackUrl,
    state: flow.state,
  });
  await expect(credentials.prepareOAuth(add('slack'), { callbackUrl })).rejects.toThrow('VELTO_WEB_APP_URL');
});

test.each([
  [{ error: 'bad_code', error_description: 'Expired' }, 'OAuth error: bad_code — Expired'],
  [{}, 'Token response missing access_token'],
])('the answer %j stores nothing', async (answer, error) => {
  const source = add('custom', GENERIC);
  const flow = await credentials.prepareOAuth(source, { callbackUrl });
  answerWith(answer);
  // A failed exchange is reported as a result and not thrown, so the error text is compared here.
  expect(await credentials.exchangeAndStore(source, 'generic', { ...flow, code: 'c' })).toEqual({
    success: false,
    error,
  });
  expect(await credentials.load(source)).toBeNull();
});

test('a redirect with a foreign state is turned away, and the sign-in waits for its own', async () => {
  const openUrl = async (url: string) => {
    const { redirect_uri: back, state } = Object.fromEntries(new URL(url).searchParams);
    // The first redirect has the wrong state and must not end the wait. Getting `denied` from the
    // second, which has the right state, shows that the first was passed over.
    for (const query of ['code=c&state=other', `error=denied&state=${state}`]) await fetch(`${back}?${query}`);
  };
  expect(await credentials.authenticate(add('google', GOOGLE), { onStatus() {}, onError() {}, openUrl })).toEqual({
    success: false,
    error: 'denied',
  });
});
