/*
 * Exercises CredentialManager, partly over backends in memory and partly over the credential file
 * in a config folder that is fresh for each test. The later tests stage writes that are refused or
 * held up by spying on the storage backend or on the file handle's flush. A second manager on the
 * same file plays another process, which shows whose value survives when a renewal meets a foreign
 * write.
 */
import { writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { addLlmConnection, loadDefaultLlmConnection } from '../config/llm/llm-connection-store.ts';
import { saveConfig } from '../config/storage.ts';
import type { CredentialBackend } from './backend.ts';
import { CredentialManager } from './manager.ts';
import { credentialsFile, SecureStorageBackend } from './secure-storage.ts';

const MINUTE = 60_000;
const signIn = { type: 'llm_oauth', connectionSlug: 'a' } as const;
let manager: CredentialManager;
beforeEach(() => {
  freshConfigFolder();
  manager = new CredentialManager();
});
afterEach(() => vi.useRealTimers());

/**
 * Returns its own name as the value, so a result tells which backend answered. A broken one still
 * reports itself available, and only its operations reject; the synchronous methods are left out.
 */
function memoryBackend(name: string, priority: number, broken = false): CredentialBackend {
  const fail = () => Promise.reject(new Error('locked'));
  const kept = { type: 'claude_oauth' } as const;
  return {
    name,
    priority,
    isAvailable: vi.fn(async () => true),
    get: broken ? fail : async () => ({ value: name }),
    set: broken ? fail : async () => {},
    delete: broken ? fail : async () => true,
    list: broken ? fail : async () => [kept],
  };
}

test('asks the backends once, writes to the preferred one and reads past a broken one', async () => {
  const backends = [memoryBackend('low', 1), memoryBackend('middle', 2), memoryBackend('high', 3, true)];
  const several = new CredentialManager(() => backends);
  // Both calls start before initialization is done and have to share it, which the single
  // isAvailable call below confirms.
  const read = await Promise.all([several.get({ type: 'claude_oauth' }), several.list()]);
  // "high" is asked first and rejects, so "middle" answers before "low". Both of these list the
  // same id, which comes out once.
  expect(read).toEqual([{ value: 'middle' }, [{ type: 'claude_oauth' }]]);
  expect(backends[0]!.isAvailable).toHaveBeenCalledTimes(1);
  expect(several.getActiveBackendName()).toBe('high');
  // A write goes to the preferred backend alone: its error reaches the caller instead of the value
  // landing in "middle". A deletion passes over the broken one and succeeds through the others.
  await expect(several.set({ type: 'claude_oauth' }, { value: 'x' })).rejects.toThrow('locked');
  expect(await several.delete({ type: 'claude_oauth' })).toBe(true);

  const none = new CredentialManager(() => []);
  expect(await none.get({ type: 'claude_oauth' })).toBeNull();
  await expect(none.set({ type: 'claude_oauth' }, { value: 'x' })).rejects.toThrow('No writable credential backend');
});

test('works before anything was awaited', () => {
  // No initialize() or awaited call comes first, so the synchronous methods have to set up the
  // storage themselves.
  expect(manager.deleteSync({ type: 'claude_oauth' })).toBe(false);
  manager.setSync({ type: 'claude_oauth' }, { value: 'x' });
  expect(manager.getSync({ type: 'claude_oauth' })).toEqual({ value: 'x' });
});

test("removes a workspace's secrets, and none for an empty id", async () => {
  await manager.setLlmApiKey('main', 'key');
  await manager.set({ type: 'source_env', workspaceId: 'w', sourceId: 's' }, { value: '{}' });
  // An empty workspace id must match nothing, neither the key without a workspace nor the secret
  // of "w".
  await manager.deleteWorkspaceCredentials('');
  expect(await manager.list()).toHaveLength(2);
  await manager.deleteWorkspaceCredentials('w');
  expect(await manager.list()).toEqual([{ type: 'llm_api_key', connectionSlug: 'main' }]);
});

describe('what a connection needs', () => {
  // With the clock at 0, expiresAt equals the time left: 4 minutes are too few, 6 are enough. A
  // refresh token makes up for the 4, and a sign-in without expiresAt counts as lasting.
  test.each([
    [{ accessToken: 'a' }, true],
    [{ accessToken: 'a', expiresAt: 4 * MINUTE }, false],
    [{ accessToken: 'a', expiresAt: 4 * MINUTE, refreshToken: 'r' }, true],
    [{ accessToken: 'a', expiresAt: 6 * MINUTE }, true],
  ])('a sign-in with %j counts: %s', async (tokens, counts) => {
    // Only Date is faked; real timers keep running for whatever the store awaits.
    vi.useFakeTimers({ toFake: ['Date'], now: 0 });
    await manager.setLlmOAuth('c', tokens);
    expect(await manager.hasLlmCredentials('c', 'oauth')).toBe(counts);
  });

  test('an empty key and half a pair of cloud keys are none', async () => {
    await manager.setLlmApiKey('c', '');
    await manager.setLlmIamCredentials('c', { accessKeyId: '', secretAccessKey: 's' });
    for (const type of ['api_key', 'iam_credentials', 'service_account_file'] as const) {
      expect(await manager.hasLlmCredentials('c', type)).toBe(false);
    }
    // Counts although nothing was stored for this kind.
    expect(await manager.hasLlmCredentials('c', 'environment')).toBe(true);
    // A refresh token without an access token counts as expired, but an empty credential does not.
    expect(manager.isExpired({ refreshToken: 'r' })).toBe(true);
    expect(manager.isExpired({})).toBe(false);
  });
});

test('the health check names the default connection that lost its key', async () => {
  // No configuration has been saved yet, which must not be reported as an issue.
  expect(await manager.checkHealth(loadDefaultLlmConnection)).toEqual({ healthy: true, issues: [] });
  saveConfig({ workspaces: [], activeWorkspaceId: null });
  addLlmConnection({ slug: 'c', name: 'Mine', providerType: 'anthropic', authType: 'api_key' });
  await manager.setLlmApiKey('c', 'key');
  expect(await manager.checkHealth(loadDefaultLlmConnection)).toEqual({ healthy: true, issues: [] });
  // Foreign content in the file does not make the listing fail; the key is merely no longer found,
  // so the issue is the missing default and not a corrupted file.
  writeFileSync(credentialsFile(), 'of another program');
  const message = 'No credentials found for default connection "Mine".';
  expect(await manager.checkHealth(loadDefaultLlmConnection)).toEqual({
    healthy: false,
    issues: [{ type: 'no_default_credentials', message }],
  });

  // Contains "decrypt", which the first row of the table of read errors catches.
  vi.spyOn(manager, 'list').mockRejectedValue(new Error('Unsupported state or unable to authenticate: bad decrypt'));
  expect((await manager.checkHealth(loadDefaultLlmConnection)).issues[0]?.type).toBe('decryption_failed');
});

test('what could not be saved gives way to a later sign-in and to a deletion', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Spies on the prototype, so that the manager's own backend is hit, and restores it right after
  // the renewal. Later writes and deletions therefore reach the disk again. The renewal itself
  // must resolve despite the rejection.
  const unwritable = async () => {
    const writing = vi.spyOn(SecureStorageBackend.prototype, 'set').mockRejectedValue(new Error('full'));
    await manager.renew(signIn, { value: 'renewed' });
    writing.mockRestore();
  };
  manager.setSync(signIn, { value: 'old' });
  await unwritable();
  expect(await manager.get(signIn)).toEqual({ value: 'renewed' });
  // By another process.
  new CredentialManager().setSync(signIn, { value: 'new' });
  // The unsaved renewal replaced "old"; once the store holds "new", it must no longer cover it.
  expect(manager.getSync(signIn)).toEqual({ value: 'new' });
  await unwritable();
  // Has to drop the unsaved value along with the stored one, or the next read would bring
  // "renewed" back.
  await manager.delete(signIn);
  expect(manager.getSync(signIn)).toBeNull();
  vi.restoreAllMocks();
});

// Each row gives what the other process stores and which value must remain. The last one keeps the
// value "old" and only adds servers, so the renewal still applies; the other two replace or remove
// the sign-in it was based on.
test.each([
  ['a new sign-in', { value: 'new' }, 'new'],
  ['a sign-out', null, undefined],
  ['its note of the servers', { value: 'old', servers: ['https://a.test'] }, 'renewed'],
])('a renewal that waits for the disk heeds what another process writes: %s', async (_kind, stored, expected) => {
  const other = new CredentialManager();
  manager.setSync(signIn, { value: 'old' });
  // Opened only to reach the prototype that file handles share, where the flush can be replaced.
  const handle = await open(credentialsFile());
  const disk = Promise.withResolvers<void>();
  // Only the first flush waits for the promise; later ones run as usual, so a repeated write can
  // finish.
  const flush = vi.spyOn(Object.getPrototypeOf(handle), 'sync').mockReturnValueOnce(disk.promise);
  await handle.close();
  const renewed = manager.renew(signIn, { value: 'renewed' });
  // Makes sure that the renewal has come as far as its flush before the other process writes;
  // otherwise the two would not overlap.
  await vi.waitFor(() => expect(flush).toHaveBeenCalled());
  if (stored) other.setSync(signIn, stored);
  else other.deleteSync(signIn);
  disk.resolve();
  await renewed;
  // Read from this manager and from a new one, so that memory and disk must agree.
  expect([manager.getSync(signIn)?.value, new CredentialManager().getSync(signIn)?.value]).toEqual([
    expected,
    expected,
  ]);
  vi.restoreAllMocks();
});

test('a renewal that the disk refuses is kept, though its servers were noted meanwhile', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  manager.setSync(signIn, { value: 'old' });
  const handle = await open(credentialsFile());
  // Unlike a single held-up flush, each one fails here, the renewal's and that of the note of
  // servers.
  const flush = vi.spyOn(Object.getPrototypeOf(handle), 'sync').mockRejectedValue(new Error('full'));
  await handle.close();
  const renewed = manager.renew(signIn, { value: 'renewed' });
  // The renewal is still under way, yet its value is read at once. As it names no servers, this
  // read also starts a write in the background to note them.
  expect(manager.getFor(['https://a.test'], signIn)).toMatchObject({ value: 'renewed' });
  expect(manager.getSync(signIn)?.value).toBe('renewed');
  await renewed;
  // Waits for that background write too, so that its failure has happened before the last read.
  await manager.written();
  expect(flush).toHaveBeenCalled();
  expect(manager.getSync(signIn)?.value).toBe('renewed');
  vi.restoreAllMocks();
});
