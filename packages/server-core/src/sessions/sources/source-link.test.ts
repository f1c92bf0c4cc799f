/*
 * Checks how a message is matched to a source and how a session's link treats lapsed tokens,
 * activation and servers that are away. The sources are configurations in a fresh workspace, and
 * the sessions are partial objects without an agent. Without one, `apply` still lifts cooldowns
 * but returns no sources, so `prepareTurn` waits here just for those that `getLapsed` finds.
 */
import { getSourceCredentialManager } from '@velto/shared/sources/credential-manager';
import { addSource, freshWorkspace } from '@velto/shared/sources/source-fixture';
import { loadSourceConfig, markSourceAuthenticated } from '@velto/shared/sources/storage';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ManagedSession } from '../types.ts';
import { namesSource, SessionSources } from './session-sources.ts';
import { SourceLink } from './source-link.ts';

// Both texts are cut into words with a space on either side before they are compared: " look into
// the bug tracker " contains " bug tracker ", while " open the github issue " does not contain "
// git ". Letters of scripts without spaces become words of their own, which frees "notion" from
// its neighbours.
it.each([
  ['Look into the bug tracker.', 'Bug-Tracker', true],
  ['Open the GitHub issue', 'Git', false],
  ['请用Notion查一下', 'Notion', true],
  ['カレンダーに予定を入れて', 'カレンダー', true],
])('hears in "%s" whether %s is named: %s', (message, name, isNamed) => {
  // No message contains the slug, so a match can come from the name alone.
  expect(namesSource(message, { slug: 'other', name })).toBe(isNamed);
});

it('ends the pause after a failed refresh when the user signs in outside the chat', async () => {
  const rootPath = freshWorkspace();
  const source = addSource(rootPath, { isAuthenticated: true, api: { baseUrl: 'https://a.test', authType: 'oauth' } });
  const link = new SourceLink({
    id: 'chat',
    workspace: { rootPath },
    enabledSourceSlugs: ['tracker'],
  } as ManagedSession);
  await link.tokens.ensureFreshToken(source);
  // `apply` lifts the cooldown of every enabled source that is usable. It stays here because the
  // failed refresh has made the source unusable.
  await link.apply();
  expect(link.tokens.isInCooldown('tracker')).toBe(true);

  // This changes the stored configuration without calling `signedIn`, so the next `apply` has to
  // notice it by itself.
  markSourceAuthenticated(rootPath, 'tracker');
  await link.apply();
  expect(link.tokens.isInCooldown('tracker')).toBe(false);
});

it.each([
  ['a time without a network', () => Promise.reject(new TypeError('fetch failed')), true],
  ['an outage of the provider', async () => new Response('Try later', { status: 503 }), true],
  ['an error of the provider', async () => new Response('Oh no', { status: 500 }), false],
])('needs no new sign-in after %s', async (_what, fail, isStillSignedIn) => {
  const rootPath = freshWorkspace();
  const oauth = { authorizationUrl: 'https://a.test', tokenUrl: 'https://a.test/token', clientId: 'velto' };
  const api = { baseUrl: 'https://a.test', authType: 'oauth', oauth } as const;
  const source = addSource(rootPath, { isAuthenticated: true, api });
  // An expiry of 1 is long past, so the access token is due for renewal while the refresh token is
  // still there.
  await getSourceCredentialManager().save(source, { value: 'old', refreshToken: 'still good', expiresAt: 1 });
  const session = { id: 'chat', workspace: { rootPath }, enabledSourceSlugs: ['tracker'] } as ManagedSession;
  const sources = new SessionSources({} as never);
  const link = sources.connect(session);

  onTestFinished(() => void vi.unstubAllGlobals());
  // The first request fails as the row says and later ones get the new token. They share one
  // Response, whose body can be read once.
  const provider = vi.fn().mockImplementationOnce(fail);
  vi.stubGlobal('fetch', provider.mockResolvedValue(Response.json({ access_token: 'new', expires_in: 3600 })));
  await link.tokens.ensureFreshToken(source);
  expect(loadSourceConfig(rootPath, 'tracker')?.isAuthenticated).toBe(isStillSignedIn);
  // The source is unusable in this case, so `apply` would leave its cooldown in place and block
  // the retry in `prepareTurn`.
  if (!isStillSignedIn) link.tokens.clearCooldown('tracker');
  // The message contains the slug, which gives the source the long patience of 15 seconds.
  await sources.prepareTurn(session, 'ask the tracker');
  expect(await link.tokens.ensureFreshToken(source)).toEqual({ success: true, token: 'new' });
  expect(loadSourceConfig(rootPath, 'tracker')).toMatchObject({ isAuthenticated: true, connectionStatus: 'connected' });
});

it.each([
  ['the user has switched off since the turn began', ['tracker'], 0],
  ['the turn did not begin with', [], 1],
])('an agent asks for a source that %s', async (_which, sourcesOfTurn, activations) => {
  const rootPath = freshWorkspace();
  addSource(rootPath, { type: 'mcp', mcp: { url: 'https://a.test/mcp', authType: 'none' } });
  // The slug is not enabled in either row. If the turn began with it, `activate` takes it as
  // withdrawn and returns before it stores anything.
  const session = { id: 'chat', workspace: { rootPath }, sourcesOfTurn } as unknown as ManagedSession;
  const set = vi.fn();
  const sources = new SessionSources({ properties: { set } } as never);
  sources.connect(session);
  await sources.activate(session, 'tracker');
  // The second row also stores a list without the slug, since the source does not connect and
  // `activate` takes the change back. Counting the lists that contain it leaves one.
  expect(set.mock.calls.filter(([, , slugs]) => slugs.includes('tracker'))).toHaveLength(activations);
});

it('tells of a server that is away once, and again after it was there', async () => {
  const rootPath = freshWorkspace();
  addSource(rootPath, { type: 'mcp', mcp: { url: 'https://a.test/mcp', authType: 'none' } });
  const link = new SourceLink({
    id: 'chat',
    workspace: { rootPath },
    enabledSourceSlugs: ['tracker'],
  } as ManagedSession);
  const answer = async (listTools: () => Promise<never[]>) => {
    await link.pool.registerClient('tracker', { listTools, callTool: vi.fn(), close: async () => {} }).catch(() => {});
    return link.takeFailed();
  };
  const fail = () => Promise.reject(new Error('fetch failed'));
  // The second failure adds no news, because the slug is still in the list of those told. The
  // success empties that list at the next `takeFailed`, so the fourth answer names the source
  // again.
  const told = [await answer(fail), await answer(fail), await answer(async () => []), await answer(fail)];
  const { name } = loadSourceConfig(rootPath, 'tracker')!;
  expect(told).toEqual([[name], [], [], [name]]);
});

it('no longer counts a server as failed that a test found away, once it answers', async () => {
  const rootPath = freshWorkspace();
  const failed = { connectionStatus: 'failed', connectionError: 'fetch failed' } as const;
  addSource(rootPath, { type: 'mcp', mcp: { url: 'https://a.test/mcp', authType: 'none' }, ...failed });
  // Neither an agent nor an enabled slug is needed: the pool's `onConnected` callback updates the
  // stored status.
  const { pool } = new SourceLink({ id: 'chat', workspace: { rootPath } } as ManagedSession);
  await pool.registerClient('tracker', { listTools: async () => [], callTool: vi.fn(), close: async () => {} });
  const config = loadSourceConfig(rootPath, 'tracker');
  expect([config?.connectionStatus, config?.connectionError]).toEqual(['connected', undefined]);
});
