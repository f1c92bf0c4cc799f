/*
 * Exercises the store of connections together with what depends on it: the default, the workspaces
 * that name a connection, and the secrets kept under its slug. Each test starts with a fresh
 * configuration folder and works on real files there, some of which it reads or rewrites directly
 * to get past the store. Secrets are followed through the credential manager and the token lookup,
 * to see when they are answered, withheld or removed.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, expect, test, vi } from 'vitest';
import { getValidClaudeOAuthToken } from '../../auth/claude-token.ts';
import { getCredentialManager } from '../../credentials/manager.ts';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '../../workspaces/config.ts';
import {
  addLlmConnection,
  deleteLlmConnection,
  getDefaultLlmConnection,
  getLlmConnection,
  getLlmConnections,
  getUsedSlugs,
  setDefaultLlmConnection,
  updateLlmConnection,
} from './llm-connection-store.ts';
import type { LlmConnection } from './llm-connections.ts';
import { CONFIG_FILE } from '../paths.ts';
import { saveConfig } from '../storage.ts';
import { addWorkspace } from '../workspaces.ts';

/**
 * The creation time of 0 lets a test see that adding a connection sets a time of its own.
 */
const connection = (slug: string, more: Partial<LlmConnection> = {}): LlmConnection => ({
  slug,
  name: slug,
  providerType: 'anthropic',
  authType: 'api_key',
  createdAt: 0,
  ...more,
});

let folder: string;
beforeEach(() => {
  folder = freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
});

// A slug that is already taken is refused, and so is a default that doesn't exist. With 'b' as
// default, deleting it falls back to 'a'; deleting 'a' as well leaves null.
test('the first connection becomes the default, and a deleted default is replaced', () => {
  expect(addLlmConnection(connection('a'))).toBe(true);
  expect(addLlmConnection(connection('a'))).toBe(false);
  expect(addLlmConnection(connection('b'))).toBe(true);
  expect(getLlmConnection('a')?.createdAt).toBeGreaterThan(0);
  expect(getDefaultLlmConnection()).toBe('a');
  expect(setDefaultLlmConnection('b')).toBe(true);
  expect(setDefaultLlmConnection('gone')).toBe(false);
  expect(deleteLlmConnection('b')).toBe(true);
  expect(getDefaultLlmConnection()).toBe('a');
  expect(deleteLlmConnection('a')).toBe(true);
  expect(getDefaultLlmConnection()).toBeNull();
  expect(getLlmConnections()).toEqual([]);
  // Chats still name them, and must not go on with another account.
  expect(getUsedSlugs()).toEqual(['b', 'a']);
});

test('an update keeps what it leaves out and takes away what it sets to null', () => {
  // The type has no codexPath, hence the cast; it stands for a field left in the file by older
  // versions.
  addLlmConnection(connection('a', { baseUrl: 'https://old.example', models: ['m'], codexPath: '/x' } as never));
  // The slug in an update is ignored: the connection is still found as 'a' below. An empty list is
  // a value like any other and replaces the old one.
  updateLlmConnection('a', { slug: 'b', name: 'New', baseUrl: null, models: [] });
  expect(getLlmConnection('a')).toEqual({ ...connection('a'), name: 'New', models: [], createdAt: expect.any(Number) });
  const stored = readFileSync(CONFIG_FILE, 'utf8');
  // The null stays in the file, although the connection read back above has no address at all.
  expect(stored).toContain('"baseUrl": null');
  expect(stored).not.toContain('codexPath');
  expect(updateLlmConnection('gone', { name: 'x' })).toBe(false);
});

test('a deleted connection leaves neither secrets nor workspaces that name it', async () => {
  const workspaces = ['one', 'two'].map((name) => addWorkspace({ name, rootPath: join(folder, 'workspaces', name) }));
  const defaults = ['a', 'b'];
  for (const [index, { rootPath }] of workspaces.entries()) {
    const config = loadWorkspaceConfig(rootPath)!;
    saveWorkspaceConfig(rootPath, { ...config, defaults: { defaultLlmConnection: defaults[index] } });
  }
  addLlmConnection(connection('a'));
  addLlmConnection(connection('b'));
  const manager = getCredentialManager();
  await manager.setLlmApiKey('a', 'key');
  await manager.setLlmOAuth('a', { accessToken: 'token' });
  // Three kinds of secret now belong to 'a', and one to 'b' follows, which has to survive.
  await manager.setClaudeOAuthCredentials({ accessToken: 'token', refreshToken: 'r', connectionSlug: 'a' });
  await manager.setLlmApiKey('b', 'key');
  deleteLlmConnection('a');
  // Read right after a call that isn't awaited, so the workspaces must be updated before it
  // returns. The secrets may go a little later, which is why they are waited for.
  const left = workspaces.map(({ rootPath }) => loadWorkspaceConfig(rootPath)?.defaults?.defaultLlmConnection);
  expect(left).toEqual([undefined, 'b']);
  await vi.waitFor(async () => expect(await manager.list()).toEqual([{ type: 'llm_api_key', connectionSlug: 'b' }]));
});

// The last column tells whether the secrets are still answered after the change. Path and upper
// case in the host make no difference, but host and port do. Going from http to https keeps them,
// the way back doesn't, as the secret would then travel in the clear.
test.each<[string, Partial<LlmConnection>, Partial<LlmConnection>, boolean]>([
  ['another path', { baseUrl: 'https://a.example/v1' }, { baseUrl: 'https://A.example/v2' }, true],
  ['another host', { baseUrl: 'https://a.example' }, { baseUrl: 'https://a.example.net' }, false],
  ['another port', { baseUrl: 'http://localhost:1' }, { baseUrl: 'http://localhost:2' }, false],
  ['the same, now encrypted', { baseUrl: 'http://a.example' }, { baseUrl: 'https://a.example/v1' }, true],
  ['the same, no longer encrypted', { baseUrl: 'https://a.example' }, { baseUrl: 'http://a.example' }, false],
  ['an address of its own', {}, { baseUrl: 'https://a.example' }, false],
  ['another provider', { piAuthProvider: 'openai' }, { piAuthProvider: 'deepseek' }, false],
])('a key and a sign-in stay with the server that they were given for: %s', async (_name, before, after, isKept) => {
  const keys = getCredentialManager();
  addLlmConnection(connection('a', before));
  await keys.setLlmApiKey('a', 'secret');
  await keys.setLlmOAuth('a', { accessToken: 'token' });
  const signIn = async () => (await getValidClaudeOAuthToken('a')).accessToken;
  expect(await signIn()).toBe('token');
  // A renewed token stays bound to the server of the sign-in it continues, so the rows that expect
  // null cover it too.
  await keys.renewLlmOAuth('a', { accessToken: 'renewed' });
  // Written past all our functions, as by hand or by an agent.
  const file = JSON.parse(readFileSync(CONFIG_FILE, 'utf8')) as { llmConnections: object[] };
  // Replaces the whole list, so no function of the store gets a chance to react. The check has to
  // happen when a secret is read.
  writeFileSync(CONFIG_FILE, JSON.stringify({ ...file, llmConnections: [connection('a', after)] }));
  expect([await keys.getLlmApiKey('a'), await signIn()]).toEqual(isKept ? ['secret', 'renewed'] : [null, null]);
  // The nulls come first, so that they remove an address or provider which the row began without,
  // and the row's own values then override them.
  updateLlmConnection('a', { baseUrl: null, piAuthProvider: null, ...before });
  // Secrets were only withheld, not deleted: with the first server back, both are answered again,
  // the token in its renewed form.
  expect([await keys.getLlmApiKey('a'), await signIn()]).toEqual(['secret', 'renewed']);
});
