/*
 * Runs PiCredentials against the real credential manager and a stubbed global fetch, so the whole
 * path from stored tokens through a refresh to the answer of forStart is exercised. A test stores
 * tokens under the shared slug, calls refresh or forStart on fresh instances, and checks the
 * returned credential, the requests made or the texts gathered in `told`. The cleanup empties
 * these, but the tested module keeps its memory of failed refresh tokens: a token whose failure
 * was reported in one test would stay silent in a later one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getCredentialManager } from '../../../credentials/manager.ts';
import type { BackendConfig } from '../../backend/types.ts';
import { PiCredentials } from './credentials.ts';

const slug = 'pi-credentials';
const store = getCredentialManager();
/**
 * The answer holds no refresh token, so the renewed credential has to keep the stored one.
 */
const tokenEndpoint = vi.fn(async () => Response.json({ access_token: 'new', expires_in: 3600 }));
const told: string[] = [];

const credentialsOf = (config: Partial<BackendConfig>) =>
  new PiCredentials({ connectionSlug: slug, ...config } as BackendConfig, ({ words }) => told.push(words));
/**
 * A new instance each time, so two of them can share a refresh only through the module's own map.
 */
const signedIn = () => credentialsOf({ authType: 'oauth', runtime: { piAuthProvider: 'openai-codex' } });

beforeEach(() => void vi.stubGlobal('fetch', tokenEndpoint));
afterEach(async () => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  tokenEndpoint.mockClear();
  told.length = 0;
  await store.deleteLlmCredentials(slug);
});

test('agents of one connection refresh once, and a start waits for it', async () => {
  await store.setLlmOAuth(slug, { accessToken: 'old', refreshToken: 'refresh' });
  // Both refreshes are in the map before forStart looks there. With no expiry stored, a Codex
  // token counts as lasting, so forStart gets 'new' only by waiting for them.
  const [, , start] = await Promise.all([signedIn().refresh(), signedIn().refresh(), signedIn().forStart()]);
  expect(tokenEndpoint).toHaveBeenCalledOnce();
  expect(start.piAuth?.credential).toMatchObject({ access: 'new', refresh: 'refresh' });
});

// The threshold is REFRESH_AHEAD_MS, five minutes: 240,000 ms is below its 300,000 and leads to a
// refresh, 3,600,000 ms is not.
test.each([
  [4, 'new'],
  [60, 'old'],
])('with a token that lasts %i minutes the server starts on the %s one', async (minutes, access) => {
  await store.setLlmOAuth(slug, { accessToken: 'old', refreshToken: 'r', expiresAt: Date.now() + minutes * 60_000 });
  expect((await signedIn().forStart()).piAuth?.credential).toMatchObject({ access });
});

test('a message does not wait for a sign-in server that never answers', async () => {
  await store.setLlmOAuth(slug, { accessToken: 'old', refreshToken: 'refresh', expiresAt: Date.now() });
  const limit = new AbortController();
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(limit.signal);
  // Rejects only if the limit's abort reaches the signal that fetch was given; without one the
  // promise would stay open and the test would hang.
  vi.stubGlobal('fetch', (_url: string, { signal }: RequestInit) => {
    limit.abort(new Error('too late'));
    return new Promise((_resolve, reject) => signal?.aborted && reject(signal.reason as Error));
  });
  // Not Codex here, because requestTokens passes its time limit only for the other providers.
  const start = await credentialsOf({ authType: 'oauth', runtime: { piAuthProvider: 'github-copilot' } }).forStart();
  expect([start.piAuth?.credential, told]).toMatchObject([{ access: 'old' }, ['Token refresh failed: too late']]);
});

test('a sign-in stays with the server that it was made for', async () => {
  await store.setLlmOAuth(slug, { accessToken: 'token' });
  // Both the credential and the older key field ask this, so the stored token may appear in
  // neither.
  vi.spyOn(store, 'isSignedInAtServer').mockResolvedValue(false);
  expect(await signedIn().forStart()).toEqual({ piAuth: null, apiKey: '' });
});

test('of a refused sign-in its user is told once, and of the next one again', async () => {
  vi.stubGlobal('fetch', async () => Response.json({ error_description: 'Revoked' }, { status: 400 }));
  // The second 'first' equals the remembered token and is silent; 'second' differs and is
  // reported, which makes two texts.
  for (const refreshToken of ['first', 'first', 'second']) {
    await store.setLlmOAuth(slug, { accessToken: 'old', refreshToken });
    await signedIn().refresh();
  }
  expect(told).toEqual(Array(2).fill('Token refresh failed: 400 - Revoked'));
});

test('without a refresh token the user is asked to sign in', async () => {
  await store.setLlmOAuth(slug, { accessToken: 'old' });
  await signedIn().refresh();
  expect(told).toEqual(['No refresh token — please sign in again']);
});

// In order: a Claude model without a provider, another model, a Claude model through another
// provider, and a Claude model at another address.
test.each([
  [{ model: 'pi/claude-sonnet-4-5' }, 'anthropic-key'],
  [{ model: 'pi/gpt-5' }, ''],
  [{ model: 'pi/claude-sonnet-4-5', runtime: { piAuthProvider: 'github-copilot' } }, ''],
  [{ model: 'pi/claude-sonnet-4-5', runtime: { baseUrl: 'https://elsewhere.example' } }, ''],
])("the application's Anthropic key goes only to Anthropic: %j", async (config, apiKey) => {
  vi.spyOn(store, 'getApiKey').mockResolvedValue('anthropic-key');
  expect((await credentialsOf(config).forStart()).apiKey).toBe(apiKey);
});
