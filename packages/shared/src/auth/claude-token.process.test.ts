/*
 * Checks how a stored Claude token is handed out, renewed or given up, with a real credential
 * store in a temporary home and a fake provider. Most tests store a sign-in, ask for the token and
 * then count the provider's requests, because a refresh token should be spent once even when many
 * ask together. Others disturb a running refresh with a new sign-in, a deletion or a failing disk.
 * The home is made anew for each test, while the manager and the fake server are shared.
 */
import { fork } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startFakeAuthServer, type FakeAuthServer } from '@velto/test-kit/web/fake-auth-server';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { eventually } from '@velto/test-kit/waiting';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { resolveAuthEnvVars } from '../config/llm/auth-env.ts';
import { migrateLegacyCredentials } from '../config/llm/migrations.ts';
import { CredentialManager, getCredentialManager } from '../credentials/manager.ts';
import { SecureStorageBackend } from '../credentials/secure-storage.ts';
import { getValidClaudeOAuthToken, noteRefusedClaudeToken } from './claude-token.ts';

let auth: FakeAuthServer;
let home: TestHome;
const manager = getCredentialManager();
const HOUR = 3_600_000;

beforeAll(async () => {
  auth = await startFakeAuthServer();
});
afterAll(() => auth.close());
beforeEach(() => {
  home = makeTestHome(auth.env);
  // Comes before anything is stored, so that the credentials of a test land in its own home.
  home.enter();
  for (const [name, value] of Object.entries(auth.env)) vi.stubEnv(name, value);
  auth.requests.length = 0;
});
afterEach(() => home.dispose());

/** As after a sign-in: the tokens stand in the shared record and in the connection's own. */
async function storeSignIn(slug: string, tokens: { accessToken: string; refreshToken?: string; expiresAt?: number }) {
  await manager.setLlmOAuth(slug, tokens);
  // The shared record names its connection. A later sign-in of another connection overwrites it,
  // which the tests with two accounts rely on.
  await manager.setClaudeOAuthCredentials({ ...tokens, source: 'native', connectionSlug: slug });
}
/**
 * A function and not a constant, because each use needs a refresh token that the fake provider has
 * issued and not yet seen.
 */
const expired = () => ({
  accessToken: 'old',
  refreshToken: auth.issueRefreshToken(),
  expiresAt: Date.now() - HOUR,
});

test('hands out a stored token without asking the provider', async () => {
  await storeSignIn('claude-max', { accessToken: 'valid', refreshToken: 'r', expiresAt: Date.now() + HOUR });
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: 'valid' });
  // Without a lifetime a token counts as valid and is handed out as it is.
  await storeSignIn('claude-max', { accessToken: 'no-lifetime', refreshToken: 'r' });
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: 'no-lifetime' });
  // Expired and without a refresh token: there is nothing to send, so the answer is null and the
  // request count stays at 0.
  await storeSignIn('claude-max', { accessToken: 'expired', expiresAt: Date.now() - HOUR });
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: null });
  expect(auth.requests).toHaveLength(0);
});

test('renews a token that was refused before its time, and keeps one that it cannot renew', async () => {
  const expiresAt = Date.now() + HOUR;
  // Refusals are noted by the token's own text, so they can come before the sign-in is stored.
  for (const accessToken of ['taken-back', 'only-one']) noteRefusedClaudeToken(accessToken);
  await storeSignIn('claude-max', { accessToken: 'taken-back', refreshToken: auth.issueRefreshToken(), expiresAt });
  expect((await getValidClaudeOAuthToken('claude-max')).accessToken).toMatch(/^access-/);
  // Its time is not over and it has no refresh token, so the refused token is still handed out: it
  // is the one there is.
  await storeSignIn('claude-max', { accessToken: 'only-one', expiresAt });
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: 'only-one' });
});

test('two processes and fifty calls cause one refresh, and nobody is signed out', async () => {
  await storeSignIn('claude-max', expired());
  // Slow enough that everybody asks while it runs.
  auth.script({ delay: 1500 });
  const script = join(home.path, 'asker.mjs');
  // An absolute URL, since the script lies in the temporary home, where a relative import would
  // not find the module.
  const source = new URL('./claude-token.ts', import.meta.url).href;
  writeFileSync(
    script,
    `const { getValidClaudeOAuthToken } = await import(${JSON.stringify(source)});
     const asked = Array.from({ length: 25 }, () => getValidClaudeOAuthToken('claude-max'));
     process.send((await Promise.all(asked)).map((result) => result.accessToken));`,
  );
  // `home.env` leads the children to the same store as this process. The empty `execArgv` keeps
  // the Node flags of the test runner from them.
  const children = [1, 2].map(() => fork(script, [], { env: home.env, execArgv: [] }));
  const answers = await Promise.all(
    children.map((child) => new Promise<string[]>((resolve) => child.once('message', (m) => resolve(m as string[])))),
  );
  // Two children with 25 calls each make 50 calls, and one request must answer them all. A lock
  // within one process would not be enough: that would give two.
  expect(auth.requests).toHaveLength(1);
  const tokens = new Set(answers.flat());
  expect([...tokens]).toEqual([expect.stringMatching(/^access-/)]);
  // This process did not refresh anything itself, so it must find the token that a child has
  // stored.
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: [...tokens][0] });
  expect(auth.requests).toHaveLength(1);
});

test('a refused refresh signs the connection out and is not tried again', async () => {
  // The fake provider never issued `revoked`, so it refuses the refresh.
  const refused = { ...expired(), refreshToken: 'revoked' };
  await storeSignIn('claude-max', refused);
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: null });
  expect(await manager.hasLlmCredentials('claude-max', 'oauth')).toBe(false);
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: null });
  // The second call sends nothing, because the refused sign-in is gone from the store.
  expect(auth.requests).toHaveLength(1);

  await manager.deleteLlmCredentials('claude-max');
  // With the connection's own record deleted, a shared record of source `cli` is all that is left.
  // It leads to a request to sign in again and not to a plain null.
  await manager.setClaudeOAuthCredentials({ ...refused, source: 'cli' });
  const { migrationRequired } = await getValidClaudeOAuthToken('claude-max');
  expect(migrationRequired?.message).toBe('Your Claude authentication needs to be refreshed. Please sign in again.');
});

// The last column is the reason given to the caller; the unreadable answer gives none. `toEqual`
// treats an undefined field like a missing one.
test.each([
  ['a server error', { status: 503, body: 'busy' }, 'Token refresh failed: 503 - busy'],
  ['an answer that is no JSON', { status: 200, body: '<html>' }, undefined],
])('%s leaves the sign-in for the next attempt', async (_kind, answer, unreachable) => {
  await storeSignIn('claude-max', expired());
  auth.script(answer);
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: null, unreachable });
  // The scripted answer served one request, so this attempt gets a normal one. It can succeed
  // because the failure left the refresh token stored.
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: expect.stringMatching(/^access-/) });
});

test('without a network the user is told so, and not to sign in again', async () => {
  await storeSignIn('claude-max', expired());
  // Nothing is expected to listen on this port, so the connection fails at once and no answer
  // arrives that could count as a refusal.
  vi.stubEnv('VELTO_CLAUDE_TOKEN_URL', 'http://127.0.0.1:1');
  const connection = { providerType: 'anthropic', authType: 'oauth' } as const;
  const resolve = () => resolveAuthEnvVars(connection, 'claude-max', manager, getValidClaudeOAuthToken);
  const warning = expect.stringMatching(/^Cannot connect to the sign-in server/);
  // The second one waits for the first.
  expect(await Promise.all([resolve(), resolve()])).toEqual(Array(2).fill({ envVars: {}, success: false, warning }));
  // A network failure says nothing about the refresh token, so the credentials must stay.
  expect(await manager.hasLlmCredentials('claude-max', 'oauth')).toBe(true);
});

test('a sign-in that comes while an old one is being refused survives', async () => {
  await storeSignIn('claude-max', { ...expired(), refreshToken: 'revoked' });
  // The delay holds the refusal back long enough for the new sign-in to be stored first.
  auth.script({ status: 400, body: { error: 'invalid_grant' }, delay: 200 });
  const refused = getValidClaudeOAuthToken('claude-max');
  // Waits until the old refresh token is on its way. Stored any sooner, the new sign-in would be
  // found valid and no refresh would run.
  await vi.waitFor(() => expect(auth.requests).toHaveLength(1));
  // The refusal concerns the old refresh token, so it must not remove these tokens, though they
  // belong to the same connection.
  await storeSignIn('claude-max', { accessToken: 'new', refreshToken: 'r2', expiresAt: Date.now() + HOUR });
  await refused;
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: 'new' });
});

test('connections of two accounts keep their own tokens', async () => {
  await storeSignIn('claude-max', expired());
  await storeSignIn('claude-max-2', { accessToken: 'second', refreshToken: 'r2', expiresAt: Date.now() + HOUR });
  const first = await getValidClaudeOAuthToken('claude-max');
  expect(first.accessToken).toMatch(/^access-/);
  expect(await getValidClaudeOAuthToken('claude-max-2')).toEqual({ accessToken: 'second' });
  // The start-up migration removes the shared record.
  await manager.delete({ type: 'claude_oauth' });
  // The refreshed token must also stand in the connection's own record, or it would be lost with
  // the shared one.
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual(first);
  expect(await getValidClaudeOAuthToken('claude-max-2')).toEqual({ accessToken: 'second' });
});

test.each(['refused', 'never signed in'])(
  'a connection that was %s never gets the account of another',
  async (state) => {
    // In the other case nothing is stored for `claude-max`, and both cases must end alike.
    if (state === 'refused') await storeSignIn('claude-max', { ...expired(), refreshToken: 'revoked' });
    // The shared record now belongs to `claude-max-2`. Falling back to it would let `claude-max`
    // work under the wrong account.
    await storeSignIn('claude-max-2', { accessToken: 'second', refreshToken: 'r2' });
    await getValidClaudeOAuthToken('claude-max');
    expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: null });
    // The migration reads the shared record as well, so the check is repeated after it.
    await migrateLegacyCredentials();
    expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: null });
    expect(await getValidClaudeOAuthToken('claude-max-2')).toEqual({ accessToken: 'second' });
  },
);

test('a shared record that names no connection goes to the one that holds its tokens, and goes with it', async () => {
  const tokens = { accessToken: 'second', refreshToken: 'r2' };
  await manager.setLlmOAuth('claude-max-2', tokens);
  // Has no `connectionSlug`; the equal tokens are the one sign of which connection it belongs to.
  await manager.setClaudeOAuthCredentials({ ...tokens, source: 'native' });
  await migrateLegacyCredentials();
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual({ accessToken: null });
  await manager.deleteLlmCredentials('claude-max-2');
  // The list must be empty: a shared record left behind would keep the tokens of a deleted
  // connection.
  expect(await manager.list()).toEqual([]);
});

test('a refresh that ends after its connection was deleted stores nothing', async () => {
  await storeSignIn('claude-max', expired());
  // The provider has the request when the connection goes.
  const { fetch } = globalThis;
  // Deletes the connection inside the call that sends the refresh, which fixes the order without
  // any delay. The real `fetch` was taken before the spy was set; calling the global one here
  // would lead back into this function.
  const sending = vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
    await manager.deleteLlmCredentials('claude-max');
    return fetch(...request);
  });
  await getValidClaudeOAuthToken('claude-max');
  sending.mockRestore();
  // The provider's answer still arrives, but storing it would bring the deleted connection back.
  expect(await manager.list()).toEqual([]);
});

test('a refreshed sign-in that the disk refuses serves on, and is saved when the disk takes it', async () => {
  await storeSignIn('claude-max', expired());
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  const full = new Error('No space left on device');
  // Set on the prototype, so it reaches the backend that the manager already holds. It comes after
  // `storeSignIn`, whose own writes must succeed.
  const writing = vi.spyOn(SecureStorageBackend.prototype, 'set').mockRejectedValue(full);
  const first = await getValidClaudeOAuthToken('claude-max');
  expect(first.accessToken).toMatch(/^access-/);
  // The old refresh token may be spent by now, so the new tokens have to be served from memory and
  // not fetched again.
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual(first);
  expect(manager.getUnsavedReason('claude-max')).toBe('No space left on device');
  writing.mockRestore();
  told.mockRestore();

  // Moves the clock two minutes ahead, well within the life of the token, so that the call brings
  // another attempt to save and no refresh.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 2 * 60_000);
  expect(await getValidClaudeOAuthToken('claude-max')).toEqual(first);
  later.mockRestore();
  // The save may end after the call has returned, hence the repeated check.
  await eventually(() => expect(manager.getUnsavedReason('claude-max')).toBeUndefined());
  // A new manager does not share the memory of the first, so what it finds was really written.
  expect(await new CredentialManager().getLlmOAuth('claude-max')).toMatchObject(first);
  expect(auth.requests).toHaveLength(1);
});
