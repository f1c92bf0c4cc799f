/*
 * Runs the ChatGPT sign-in calls against a fake provider and checks both what they send and what
 * they make of its answers. One fake server serves all tests; its recorded requests are emptied
 * before each, so `requests[0]` is the first request of the running test. `auth.script` sets the
 * answer for the request that follows.
 */
import { createHash } from 'node:crypto';
import { startFakeAuthServer, type FakeAuthServer } from '@velto/test-kit/web/fake-auth-server';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  exchangeChatGptTokens,
  exchangeIdTokenForApiKey,
  prepareChatGptOAuth,
  refreshChatGptTokens,
} from './chatgpt-oauth.ts';

let auth: FakeAuthServer;
beforeAll(async () => {
  auth = await startFakeAuthServer();
});
afterAll(() => auth.close());
beforeEach(() => {
  for (const [name, value] of Object.entries(auth.env)) vi.stubEnv(name, value);
  auth.requests.length = 0;
});

test('signs in with the verifier of the address, in form-encoded requests', async () => {
  const { authUrl, state, codeVerifier } = prepareChatGptOAuth();
  const query = Object.fromEntries(new URL(authUrl).searchParams);
  // The challenge is computed again from the returned verifier, as S256 asks: SHA-256, then
  // base64url. A verifier that did not belong to the address would fail here.
  expect(query).toMatchObject({
    state,
    redirect_uri: 'http://localhost:1455/auth/callback',
    code_challenge: createHash('sha256').update(codeVerifier).digest('base64url'),
    codex_cli_simplified_flow: 'true',
    id_token_add_organizations: 'true',
  });
  const tokens = await exchangeChatGptTokens('code', codeVerifier);
  expect(tokens.idToken).toMatch(/^id-/);
  expect(auth.requests[0]).toMatchObject({
    headers: { 'content-type': 'application/x-www-form-urlencoded' },
    body: { grant_type: 'authorization_code', code: 'code', code_verifier: codeVerifier },
  });
});

test('keeps the refresh token that the provider does not replace', async () => {
  // The answer has no refresh token, so the old one must come back. A lifetime of 0 counts as none
  // and gives no `expiresAt`.
  auth.script({ body: { access_token: 'next', expires_in: 0 } });
  expect(await refreshChatGptTokens('kept')).toEqual({
    accessToken: 'next',
    refreshToken: 'kept',
    idToken: undefined,
    expiresAt: undefined,
  });
});

// An `error` that is an object appears in the message as JSON, and a body that is no JSON appears
// as it came.
test.each([
  [{ error: { code: 'no_org' } }, 'Token exchange failed: 400 - {"code":"no_org"}'],
  ['not json', 'Token exchange failed: 400 - not json'],
])('says why an id token gets no API key: %j', async (body, message) => {
  auth.script({ status: 400, body });
  await expect(exchangeIdTokenForApiKey('id')).rejects.toThrow(message);
});
