/*
 * Drives the source handlers through real client calls, against a fresh config folder and a local
 * MCP server that demands OAuth. Each test starts with one workspace and the source 'tracker', not
 * yet signed in. Several tests take the sign-in only as far as the code, so that they can
 * complete, cancel or replace the flow themselves. Results are checked in the answers and pushes
 * that clients get and in what lies on disk or in the credential store.
 */
import { readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { getSourceCredentialManager } from '@velto/shared/sources/credential-manager';
import { isSourceUsable, loadSourceOrThrow } from '@velto/shared/sources/storage';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@velto/shared/workspaces/config';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { startOAuthMcpServer, type OAuthMcpServer } from '@velto/test-kit/web/oauth-mcp-server';
import { storedTexts } from '@velto/test-kit/stored-texts';
import { beforeEach, expect, test, vi } from 'vitest';
import { getWorkspaceOrThrow } from '../../domain/index.ts';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';

let app: TestHandlers;
let tracker: OAuthMcpServer;
let folder: string;
let workspaceId: string;
let root: string;

beforeEach(async () => {
  folder = freshConfigFolder();
  // The folder has just changed, so credentials cached from the previous test must not answer for
  // the new one.
  getCredentialManager().clearCache();
  [app, tracker] = await Promise.all([startHandlers(), startOAuthMcpServer()]);
  ({ id: workspaceId, rootPath: root } = getWorkspaceOrThrow(app.engine.workspaceId));
  // The name 'Tracker' gives the slug 'tracker', by which the tests address this source.
  await app.call('sources:create', workspaceId, { name: 'Tracker', mcp: { url: tracker.url, authType: 'oauth' } });
  // Vitest runs a function returned from beforeEach as the clean-up after the test.
  return () => Promise.all([app.close(), tracker.close()]);
});

/**
 * Plays the user at the consent page and returns what 'oauth:complete' needs, without sending it.
 */
async function consent() {
  const request = { sourceSlug: 'tracker', callbackUrl: 'http://localhost:6477/callback' };
  const { authUrl, state, flowId } = await app.call<Record<string, string>>('oauth:start', request);
  return { flowId, state, code: (await tracker.consent(authUrl!)).searchParams.get('code') };
}

const listTools = () => app.call('sources:getMcpTools', workspaceId, 'tracker');

test('a user signs in, sees the tools and signs out; no token lies in the clear', async () => {
  const changed = vi.fn();
  const other = app.connect();
  other.on('sources:changed', changed);
  await other.invoke('sources:get', workspaceId);
  // 'create' is both allowed and denied, so the test also shows that the denial wins for
  // create_issue.
  const rules = { allowedMcpPatterns: ['list', 'create'], deniedMcpPatterns: ['create'] };
  writeFileSync(join(root, 'sources/tracker/permissions.json'), JSON.stringify(rules));
  expect(await listTools()).toMatchObject({ lacks: 'sign-in' });
  // Asking for the tools before a sign-in must not leave an error on the source.
  expect(loadSourceOrThrow(root, 'tracker').config.connectionError).toBeUndefined();

  // The token from the exchange runs out at once, so the listing below has to renew it first. The
  // lifetime goes back to 3600 before that, so that the renewed token lasts.
  tracker.lifetime = 0;
  expect(await app.call('oauth:complete', await consent())).toEqual({ success: true });
  tracker.lifetime = 3600;
  // The push travels apart from the answer to 'oauth:complete', so it may arrive later and has to
  // be polled for.
  await expect.poll(() => changed.mock.lastCall).toMatchObject([workspaceId, [{ config: { isAuthenticated: true } }]]);
  const tools = [
    { name: 'list_issues', allowed: true },
    { name: 'create_issue', allowed: false },
  ];
  expect(await listTools()).toMatchObject({ success: true, tools });
  const written = storedTexts(folder).join();
  // Filtering shows in a failure which of the server's secrets was found in the folder; a bare
  // true or false would not.
  expect(tracker.secrets.filter((secret) => written.includes(secret))).toEqual([]);

  await app.call('oauth:revoke', { sourceSlug: 'tracker' });
  expect(await listTools()).toMatchObject({
    success: false,
    lacks: 'sign-in',
    error: 'Source requires authentication',
  });
  expect(await getCredentialManager().list()).toEqual([]);
});

test('a connector whose token was typed is ready for use, until its server refuses the token', async () => {
  await app.call('sources:create', workspaceId, { name: 'Vault', mcp: { url: tracker.url, authType: 'bearer' } });
  // The server refuses this token while it is being saved, so the source must not become usable.
  await expect(app.call('sources:saveCredentials', workspaceId, 'vault', 'mistyped')).rejects.toThrow('refused');
  expect(isSourceUsable(loadSourceOrThrow(root, 'vault'))).toBe(false);
  // Signs in past the handler, which would have had the token refused as above. This gives the
  // state of a token that was good once and was revoked later.
  await getSourceCredentialManager().signIn(loadSourceOrThrow(root, 'vault'), { value: 'revoked since' });
  expect(isSourceUsable(loadSourceOrThrow(root, 'vault'))).toBe(true);
  expect(await app.call('sources:getMcpTools', workspaceId, 'vault')).toMatchObject({ success: false });
  const refused = { connectionStatus: 'needs_auth', connectionError: 'The service refused the credentials.' };
  // The failed listing itself has written this status; no other call has touched the source since.
  expect(loadSourceOrThrow(root, 'vault').config).toMatchObject(refused);
  // The key is still stored, so it is tried again, and the failed try is answered with the sign-in
  // refusal.
  expect(await app.call('sources:getMcpTools', workspaceId, 'vault')).toMatchObject({ lacks: 'sign-in' });

  // As if it took the same token again.
  await app.call('oauth:complete', await consent());
  // The last access token that the server gave out, which the consent just above has produced, so
  // the server accepts it.
  const value = tracker.secrets.findLast((secret) => secret.startsWith('access-'))!;
  await getSourceCredentialManager().save(loadSourceOrThrow(root, 'vault'), { value });
  // Saving a key alone does not lift the refusal. Only the successful listing in the next step
  // does.
  expect(loadSourceOrThrow(root, 'vault').config).toMatchObject(refused);
  expect(await app.call('sources:getMcpTools', workspaceId, 'vault')).toMatchObject({ success: true });
  expect(loadSourceOrThrow(root, 'vault').config.connectionStatus).toBe('connected');
});

test('a token that stops working early is renewed for the list of tools', async () => {
  await app.call('oauth:complete', await consent());
  // The source still believes that its token has time left, so the renewal before connecting does
  // not happen. The server's refusal has to trigger it.
  tracker.expireAccessTokens();
  expect(await listTools()).toMatchObject({ success: true });
});

test('a flow belongs to the window that started it, and ends once', async () => {
  const flow = await consent();
  const other = app.connect();
  // The cancel from another client is ignored without an error. That the flow survived shows only
  // below, where its owner completes it.
  await other.invoke('oauth:cancel', flow);
  await expect(other.invoke('oauth:complete', flow)).rejects.toThrow('OAuth flow owned by different client');
  await expect(app.call('oauth:complete', { ...flow, flowId: 'x' })).rejects.toThrow('Flow ID mismatch');
  // Both calls are sent without waiting for each other. The first takes the flow out of the store
  // before its exchange, so the second finds none and the code is used once.
  const both = await Promise.allSettled([app.call('oauth:complete', flow), app.call('oauth:complete', flow)]);
  expect(both).toMatchObject([{ value: { success: true } }, { reason: { message: 'Unknown or expired OAuth flow' } }]);
});

test('a new sign-in of a source ends the earlier one', async () => {
  // The elements are evaluated in order, so the second start comes after the first consent and
  // replaces its flow.
  const [earlier, later] = [await consent(), await consent()];
  await expect(app.call('oauth:complete', earlier)).rejects.toThrow('Unknown or expired OAuth flow');
  expect(await app.call('oauth:complete', later)).toEqual({ success: true });
});

test('deleting takes a source out of the defaults, and its sign-in leaves no token', async () => {
  const config = loadWorkspaceConfig(root)!;
  // Neighbours on both sides show that only 'tracker' is taken out and the order of the others is
  // kept.
  saveWorkspaceConfig(root, { ...config, defaults: { ...config.defaults, enabledSourceSlugs: ['a', 'tracker', 'b'] } });
  // The flow is begun before the delete, so its consent comes back for a source that is gone.
  const flow = await consent();
  // As a path this would lead out of the folder of sources.
  await expect(app.call('sources:delete', workspaceId, '..')).rejects.toThrow('Invalid source slug');
  await app.call('sources:delete', workspaceId, 'tracker');
  await expect(app.call('oauth:complete', flow)).rejects.toThrow('Source not found: tracker');
  expect(await getCredentialManager().list()).toEqual([]);
  expect(loadWorkspaceConfig(root)?.defaults?.enabledSourceSlugs).toEqual(['a', 'b']);
});

test('denying keeps the rest of a permissions file, and never writes over a damaged one', async () => {
  const path = join(root, 'permissions.json');
  const deny = () =>
    app.call('permissions:setDenied', { scope: 'workspace', workspaceId, pattern: 'list', denied: true });
  // 'note' and the empty 'blockedTools' must both come back after the toggle, next to the new
  // denial.
  writeFileSync(path, '{"note":"mine","blockedTools":[]}');
  await deny();
  expect(await app.call('workspace:getPermissions', workspaceId)).toEqual({
    note: 'mine',
    blockedTools: [],
    deniedMcpPatterns: ['list'],
  });
  // The first file has text where a list belongs. The second has a valid denial beside one wrong
  // entry and must be refused as a whole, so that its denial does not seem to hold.
  for (const damaged of ['{"blockedTools":"all"}', '{"deniedBashPatterns":["^curl"],"allowedMcpPatterns":"list"}']) {
    writeFileSync(path, damaged);
    expect(await deny()).toMatchObject({ success: false });
    await expect(app.call('workspace:getPermissions', workspaceId)).rejects.toThrow(path);
    // Compares the raw text, so even a mere reformatting of the damaged file would fail the test.
    expect(readFileSync(path, 'utf8')).toBe(damaged);
  }
});

test('the first set-up checks an MCP server and prepares its sign-in', async () => {
  expect(await app.call('onboarding:validateMcp', tracker.url)).toMatchObject({ errorType: 'needs-auth' });
  // The port that is passed in has to come back in the redirect address.
  expect(await app.call('onboarding:startMcpOAuth', tracker.url, 6477)).toMatchObject({
    success: true,
    redirectUri: 'http://localhost:6477/oauth/callback',
  });
});

test('listing its tools does not start a local server that the workspace has switched off', async () => {
  saveWorkspaceConfig(root, { ...loadWorkspaceConfig(root)!, localMcpServers: { enabled: false } });
  // The command does not exist, so an attempt to start it would end in a launch error and not in
  // 'local-servers'.
  await app.call('sources:create', workspaceId, { name: 'Local', mcp: { transport: 'stdio', command: 'no-such' } });
  expect(await app.call('sources:getMcpTools', workspaceId, 'local')).toMatchObject({
    success: false,
    lacks: 'local-servers',
  });
});

// The first program cannot be spawned at all. The second is the running Node itself, which starts,
// prints a line with 404 and ends; that number must not be taken for the status of a missing
// endpoint.
test.each([
  ['that is not installed', 'no-such', [], 'Command not found: "no-such"'],
  ['that fails', process.execPath, ['-e', 'console.error("404 no such package")'], '404 no such package'],
])('the page of a local server with a program %s says why it does not start', async (_what, command, args, reason) => {
  await app.call('sources:create', workspaceId, { name: 'Local', mcp: { transport: 'stdio', command, args } });
  const { error } = await app.call<{ error: string }>('sources:getMcpTools', workspaceId, 'local');
  expect(error).toContain(reason);
});

test('secrets that stand in the file of a source reach no window', async () => {
  // 'planted' marks the values that must stay hidden. 'north' and 'text/plain' are harmless
  // neighbours that must stay visible, so that removing every value would not pass.
  const env = { API_TOKEN: 'planted', REGION: 'north' };
  const headers = { 'X-Api-Key': 'planted', Cookie: 'planted', Accept: 'text/plain' };
  const configs = [
    { name: 'Local', mcp: { transport: 'stdio', command: 'node', env } },
    { name: 'Remote', mcp: { url: tracker.url, authType: 'none', headers } },
    { name: 'Shop', type: 'api', api: { baseUrl: tracker.url, authType: 'none', defaultHeaders: headers } },
  ];
  const changed = vi.fn();
  const other = app.connect();
  other.on('sources:changed', changed);
  const seen = [];
  for (const config of configs) seen.push(await other.invoke('sources:create', workspaceId, config));
  await app.call('oauth:complete', await consent());
  // Four sources: the three created here and 'tracker' from the set-up.
  await expect.poll(() => changed.mock.lastCall?.[1]).toHaveLength(4);
  // Gathers the three ways by which a window gets sources: the answer to a create, the pushes and
  // the list.
  const text = JSON.stringify([seen, changed.mock.calls, await app.call('sources:get', workspaceId)]);
  expect(text).not.toContain('planted');
  // Relies on the order of creation: the env of 'Local' comes before the headers of 'Remote' in
  // the text.
  expect(text).toMatch(/north.*text\/plain/);
  // The file keeps the secret, since the server needs it to start the program; only the copies for
  // windows lack it.
  expect(readFileSync(join(root, 'sources/local/config.json'), 'utf8')).toContain('planted');
});

test.each(['sources', 'skills'])('deleting among the %s of a workspace that is away fails', async (kind) => {
  // The workspace stays registered under its old path while its folder is moved away.
  renameSync(root, `${root}-away`);
  // As to a drive that is unplugged: no new folder can be made in its place.
  symlinkSync(join(folder, 'no-drive/workspace'), root, 'junction');
  await expect(app.call(`${kind}:delete`, workspaceId, 'tracker')).rejects.toThrow('cannot be reached');
});
