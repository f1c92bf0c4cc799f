/*
 * Takes the Claude sign-in from the address to the tokens against a fake provider, with callbacks
 * in place of the browser and the user's paste. The pending sign-in lives in the module, so it is
 * cleared before each test along with the recorded requests. The tests follow its life: a
 * successful exchange ends it, a failed one keeps it, and ten minutes let it expire.
 */
import { createHash } from 'node:crypto';
import { startFakeAuthServer, type FakeAuthServer } from '@velto/test-kit/web/fake-auth-server';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { clearOAuthState, exchangeClaudeCode, getCurrentOAuthState, hasValidOAuthState } from './claude-oauth.ts';
import { authenticateWithClaude, startClaudeOAuth } from './claude-sign-in.ts';

let auth: FakeAuthServer;
beforeAll(async () => {
  auth = await startFakeAuthServer();
});
afterAll(() => auth.close());
beforeEach(() => {
  for (const [name, value] of Object.entries(auth.env)) vi.stubEnv(name, value);
  clearOAuthState();
  auth.requests.length = 0;
});
afterEach(() => vi.useRealTimers());

/**
 * The empty `openUrl` keeps a real browser from opening; what counts is the pending sign-in that
 * this leaves behind.
 */
const signIn = () => startClaudeOAuth(undefined, async () => {});

test('exchanges the pasted code with the verifier and state that the address was made from', async () => {
  const statuses: string[] = [];
  let opened = '';
  const tokens = await authenticateWithClaude({
    onStatus: (status) => statuses.push(status),
    openUrl: async (url) => {
      opened = url;
    },
    // Everything from `#` on is cut off, which leaves `the-code`. The state after the `#` is not
    // used: the request must carry the one from the address.
    getAuthorizationCode: async () => 'the-code#state-from-the-page&more=1',
  });
  const query = new URL(opened).searchParams;
  // Compares names and order exactly, so a parameter that is added, dropped or moved fails here.
  expect([...query.keys()]).toEqual([
    'code',
    'client_id',
    'response_type',
    'redirect_uri',
    'scope',
    'code_challenge',
    'code_challenge_method',
    'state',
  ]);
  const { body, headers } = auth.requests[0]!;
  expect(body).toMatchObject({ grant_type: 'authorization_code', code: 'the-code', state: query.get('state') });
  expect(createHash('sha256').update(body.code_verifier!).digest('base64url')).toBe(query.get('code_challenge'));
  expect(headers['user-agent']).toMatch(/^VeltoAgents\/\d/);
  expect(tokens).toMatchObject({
    accessToken: expect.stringMatching(/^access-/),
    refreshToken: expect.stringMatching(/^refresh-/),
    scopes: ['user:inference', 'user:profile'],
    account: { uuid: 'account-1', emailAddress: 'user@example.com' },
    organization: { uuid: 'organization-1', name: 'Example' },
  });
  expect(statuses.at(-1)).toBe('Authentication successful!');
  expect(hasValidOAuthState()).toBe(false);
  // The code was spent together with its sign-in, so a second exchange is turned away before any
  // request.
  await expect(exchangeClaudeCode('the-code')).rejects.toThrow('No OAuth state found');
});

describe('a refused or broken exchange keeps the sign-in, so that the user can paste again', () => {
  // Covers refusals with and without a description, a proxy's error page, and answers with status
  // 200 that hold no usable token. The pending sign-in is cleared after a good answer, so an
  // exchange that throws leaves it in place.
  test.each([
    [{ status: 400, body: { error: 'invalid_grant', error_description: 'Code expired' } }, '400 - Code expired'],
    [{ status: 400, body: { error: 'invalid_grant' } }, '400 - invalid_grant'],
    [{ status: 502, body: '<h1>Bad gateway</h1>' }, '502 - <h1>Bad gateway</h1>'],
    [{ status: 200, body: '<h1>Hotel Wi-Fi</h1>' }, 'the answer of the sign-in server cannot be read'],
    [{ status: 200, body: { token_type: 'bearer' } }, 'no access_token returned'],
  ])('%j', async (answer, message) => {
    await signIn();
    auth.script(answer);
    await expect(exchangeClaudeCode('code')).rejects.toThrow(message);
    expect(hasValidOAuthState()).toBe(true);
  });

  test('an unreachable server', async () => {
    vi.stubEnv('VELTO_CLAUDE_TOKEN_URL', 'http://127.0.0.1:1/token');
    await signIn();
    await expect(exchangeClaudeCode('code')).rejects.toThrow('Cannot connect to the sign-in server');
    expect(hasValidOAuthState()).toBe(true);
  });
});

test('a sign-in ends after ten minutes', async () => {
  // Fakes the clock alone; timers stay real, so whatever waits on them still runs.
  vi.useFakeTimers({ toFake: ['Date'] });
  await signIn();
  // One millisecond past the end, since the exchange refuses times greater than `expiresAt`.
  vi.setSystemTime(Date.now() + 10 * 60_000 + 1);
  expect(hasValidOAuthState()).toBe(false);
  await expect(exchangeClaudeCode('code')).rejects.toThrow('OAuth state expired (older than 10 minutes)');
  expect(getCurrentOAuthState()).toBeNull();
  // The expiry is noticed before anything is sent, so the code never reaches the provider.
  expect(auth.requests).toHaveLength(0);
});
