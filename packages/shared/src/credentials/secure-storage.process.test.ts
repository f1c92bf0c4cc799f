/*
 * Runs the encrypted credential store against real files, each test in a home folder of its own
 * that is entered before the backend is created. A further SecureStorageBackend plays the next
 * start or another process, since it begins with nothing in memory and must go by the files; one
 * test forks real processes to compete for the lock. Besides the values read back, the tests look
 * at the folder itself for copies set aside and for leftover locks or temporary files.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { randomBytes } from 'node:crypto';
import { makeTestHome, type TestHome } from '@velto/test-kit/test-home';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { getSetAsideFiles } from '../utils/disk/json-store.ts';
import { deriveLegacyKey, deriveMachineKey, userMachineId } from './machine-key.ts';
import { credentialsDir, credentialsFile, SecureStorageBackend } from './secure-storage.ts';
import { encryptStore } from './store-file.ts';

let home: TestHome;
let backend: SecureStorageBackend;

const id = { type: 'llm_api_key', connectionSlug: 'main' } as const;
const other = { type: 'llm_api_key', connectionSlug: 'other' } as const;
/**
 * Matches a copy under its first name and also once giveUpCopy has added '.kept', so counts hold
 * across a failed second try.
 */
const asideFiles = () => readdirSync(credentialsDir()).filter((name) => name.includes('.unreadable-'));

beforeEach(() => {
  home = makeTestHome();
  home.enter();
  backend = new SecureStorageBackend();
});
afterEach(() => home.dispose());

test('keeps secrets for the next start, in a file that only the user can read and that holds no clear text', async () => {
  // Both changes start without waiting for each other. The second has to be built on the result of
  // the first, or one secret would be lost.
  await Promise.all([backend.set(id, { value: 'sk-secret' }), backend.set(other, { value: 'second' })]);
  const file = readFileSync(credentialsFile());
  expect(file.subarray(0, 8).toString('latin1')).toBe('VELTO01\0');
  expect(file.includes('sk-secret') || file.includes('llm_api_key')).toBe(false);
  // The mask drops the file-type bits of `mode`. Windows does not keep these permission bits.
  if (process.platform !== 'win32') expect(statSync(credentialsFile()).mode & 0o777).toBe(0o600);

  const nextStart = new SecureStorageBackend();
  expect(await nextStart.get(id)).toEqual({ value: 'sk-secret' });
  expect(await nextStart.list()).toEqual([id, other]);
  expect(await nextStart.delete(id)).toBe(true);
  expect(await nextStart.delete(id)).toBe(false);
  // This backend still has its own snapshot, but the deletion changed the file's version, which
  // makes it read again.
  expect(await backend.get(id)).toBeNull();
});

test('lists by type, workspace and name, whatever the other filter fields', async () => {
  const telegram = { type: 'messaging_bearer', workspaceId: 'w1', name: 'telegram' } as const;
  const source = { type: 'source_env', workspaceId: 'w1', sourceId: 'github' } as const;
  for (const entry of [id, telegram, source]) await backend.set(entry, { value: 'x' });
  expect(await backend.list({ workspaceId: 'w1' })).toEqual([telegram, source]);
  expect(await backend.list({ workspaceId: 'w1', name: 'telegram' })).toEqual([telegram]);
  // An empty filter field is dropped instead of compared, so all three entries match. This is why
  // the manager refuses an empty workspace id before deleting.
  expect(await backend.list({ workspaceId: '' })).toHaveLength(3);
});

test('takes over the lock of a process that died, also when it had our own number', async () => {
  // The lock names a process that is running, namely this one, so asking only whether that number
  // is alive would take the lock for held.
  writeFileSync(`${credentialsFile()}.lock`, `${process.pid} 5f0c`);
  await backend.set(id, { value: 'x' });
  expect(readdirSync(credentialsDir())).toEqual(['credentials.enc']);
});

describe('a file that is no store of this machine', () => {
  // The file below carries this same salt, so the machine id is what makes the key differ from
  // ours.
  const foreignKey = deriveMachineKey('another machine', Buffer.alloc(32, 7));
  const store = { version: 1, credentials: {}, metadata: { createdAt: 1, updatedAt: 1 } };
  test.each([
    ['truncated', Buffer.from('VELTO01\0')],
    ['of another program', randomBytes(500)],
    ['with nothing in it', Buffer.concat([Buffer.from('VELTO01\0'), Buffer.alloc(84)])],
    ['of another machine', encryptStore(store, foreignKey, Buffer.alloc(32, 7))],
  ])('%s is kept aside before the next save', async (_kind, content) => {
    const logged = vi.spyOn(console, 'warn').mockReturnValue();
    writeFileSync(credentialsFile(), content);
    expect(await backend.get(id)).toBeNull();
    expect(await backend.delete(id)).toBe(false);
    // Both calls above met the unusable file, yet there is one warning.
    expect(logged.mock.calls).toEqual([[expect.stringContaining(`${credentialsFile()} could not be used`)]]);
    expect(readFileSync(credentialsFile())).toEqual(content);
    const told = getSetAsideFiles().filter(({ path }) => path === credentialsFile());
    expect(told.map(({ copy }) => readFileSync(copy))).toEqual([content]);

    await backend.set(id, { value: 'new' });
    // Saving sets the file aside again, but a copy is named by the file's modification time, so
    // the one made by the read is found and no second appears.
    expect(asideFiles()).toHaveLength(1);
    expect(readFileSync(join(credentialsDir(), asideFiles()[0]!))).toEqual(content);
    expect(await new SecureStorageBackend().get(id)).toEqual({ value: 'new' });

    // The fresh backend above has tried the copy in vain and renamed it with '.kept'. This save
    // finds a store it can open, so nothing more is set aside.
    await backend.set(other, { value: 'next' });
    expect(asideFiles()).toHaveLength(1);
  });
});

test('a file that cannot be read right now is neither replaced nor taken for an empty one', async () => {
  await backend.set(id, { value: 'kept' });
  const content = readFileSync(credentialsFile());
  // Unreadable also for root, whom permissions do not stop.
  rmSync(credentialsFile());
  // A folder in the file's place still has a version but cannot be read, so loading throws instead
  // of reporting a missing file. Reads turn that into null; a write has to fail, or it would
  // replace secrets it has not seen.
  mkdirSync(credentialsFile());
  expect(await backend.get(id)).toBeNull();
  await expect(backend.set(other, { value: 'x' })).rejects.toThrow();
  expect(statSync(credentialsFile()).isDirectory()).toBe(true);
  expect(asideFiles()).toHaveLength(0);

  rmSync(credentialsFile(), { recursive: true });
  writeFileSync(credentialsFile(), content);
  // The earlier failure does not block this write, which starts from the restored file and so
  // keeps the first secret.
  await backend.set(other, { value: 'x' });
  expect(await backend.get(id)).toEqual({ value: 'kept' });
});

test.each([
  ['an earlier version', deriveLegacyKey],
  ['a start without a machine id', (salt: Buffer) => deriveMachineKey(userMachineId(), salt)],
])('reads a file of %s and writes it with the current key', async (_kind, deriveKey) => {
  const salt = randomBytes(32);
  const credentials = { 'llm_api_key::main': { value: 'old' } };
  const store = { version: 1, credentials, metadata: { createdAt: 1, updatedAt: 1 } };
  writeFileSync(credentialsFile(), encryptStore(store, deriveKey(salt), salt));
  const before = readFileSync(credentialsFile());
  expect(await backend.get(id)).toEqual({ value: 'old' });
  // The read alone rewrites the file: once an older key has opened it, it is encrypted again with
  // the current one.
  expect(readFileSync(credentialsFile()).equals(before)).toBe(false);
  expect(await new SecureStorageBackend().get(id)).toEqual({ value: 'old' });
  expect(asideFiles()).toHaveLength(0);
});

test('two processes that write at the same time lose none of their secrets', async () => {
  const script = join(home.path, 'writer.mjs');
  const source = new URL('./secure-storage.ts', import.meta.url).href;
  // Each setSync reads the whole store, adds one entry and replaces the file, all under the lock.
  // Without the lock, one process could overwrite what the other added in between.
  writeFileSync(
    script,
    `const { SecureStorageBackend } = await import(${JSON.stringify(source)});
     const backend = new SecureStorageBackend();
     for (let n = 0; n < 15; n++) {
       backend.setSync({ type: 'llm_api_key', connectionSlug: process.argv[2] + n }, { value: 'x' });
     }`,
  );
  // `home.env` gives both children the same home folder, and the empty `execArgv` keeps them from
  // inheriting the test runner's Node flags.
  const writers = ['a', 'b'].map((name) => fork(script, [name], { env: home.env, execArgv: [] }));
  const codes = await Promise.all(writers.map((writer) => once(writer, 'exit').then(([code]) => code as number)));
  expect(codes).toEqual([0, 0]);
  // Two writers with 15 names each, a0 to a14 and b0 to b14.
  expect(await backend.list()).toHaveLength(30);
});

test('while the disk is busy, a secret is read at once and undoes nothing that others save', async () => {
  await backend.set(id, { value: 'old' });
  const handle = await open(credentialsFile());
  const disk = Promise.withResolvers<void>();
  // Node does not export the class of file handles, so its prototype is taken from an open one.
  // The first flush hangs until `disk` resolves; later ones are real.
  const flush = vi.spyOn(Object.getPrototypeOf(handle), 'sync').mockReturnValueOnce(disk.promise);
  await handle.close();
  // `third` is declared further down, so this must not be called before that line.
  const values = async (from: SecureStorageBackend) =>
    [await from.get(id), await from.get(other), await from.get(third)].map((stored) => stored?.value);
  const third = { type: 'llm_oauth', connectionSlug: 'main' } as const;

  const saved = [backend.set(id, { value: 'new' }), backend.set(other, { value: 'later deleted' })];
  expect(await values(backend)).toEqual(['new', 'later deleted', undefined]);
  // By now the first write has noted the file's version, so the save that follows makes that
  // version stale.
  await vi.waitFor(() => expect(flush).toHaveBeenCalled());
  // As another process would.
  new SecureStorageBackend().setSync(third, { value: 'of another process' });
  // The queued write of this entry has not begun. Deleting takes it off the changes on their way,
  // so it is not written afterwards.
  expect(backend.deleteSync(other)).toBe(true);
  expect(await values(new SecureStorageBackend())).toEqual(['old', undefined, 'of another process']);
  // The first write now finds another version, drops what it prepared and starts over from the
  // current file. Replacing the file regardless would lose `third`.
  disk.resolve();
  await Promise.all(saved);
  const all = ['new', undefined, 'of another process'];
  expect([await values(backend), await values(new SecureStorageBackend())]).toEqual([all, all]);

  flush.mockRejectedValueOnce(new Error('The disk is full'));
  await expect(backend.set(id, { value: 'lost' })).rejects.toThrow('full');
  // A failed write also leaves the changes on their way, so reads fall back to what the file
  // holds.
  expect(await values(backend)).toEqual(all);
  flush.mockRestore();
  expect(readdirSync(credentialsDir())).toEqual(['credentials.enc']);
});

test('secrets that were set aside come back at a start that can read them, but never over newer ones', async () => {
  await backend.set(id, { value: 'old' });
  await backend.set(other, { value: 'only here' });
  const aside = readFileSync(credentialsFile());
  await backend.set(id, { value: 'newer' });
  await backend.delete(other);
  // The name has to end in digits for the copy to be listed as untried.
  writeFileSync(`${credentialsFile()}.unreadable-1`, aside);

  // A backend looks for copies once, and the first one counted that as done when it created the
  // file, so a new one is needed.
  const nextStart = new SecureStorageBackend();
  // The copy is laid beneath the current store: 'newer' wins over 'old', while an entry that only
  // the copy holds returns, although it was deleted since.
  expect([await nextStart.get(id), await nextStart.get(other)]).toEqual([{ value: 'newer' }, { value: 'only here' }]);
  // The copy was removed once merged, so this deletion lasts; otherwise the next start would bring
  // the secret back.
  await nextStart.delete(other);
  expect(await new SecureStorageBackend().get(other)).toBeNull();
});
