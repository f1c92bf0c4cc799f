/*
 * Plays a second process against saves of one session, by writing the lock file, the session file
 * or the folder directly. Each test starts with a fresh session, and checks what a save waits for,
 * keeps or leaves alone.
 */
import { appendFileSync, cpSync, existsSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getSessionFilePath, getSessionPath } from '../paths.ts';
import { createSession, deleteSession, loadSession, saveSession } from '../storage.ts';
import type { StoredMessage } from '../types.ts';

let root: string;
let id: string;
let folder: string;
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'velto-writer-'));
  ({ id } = await createSession(root, { name: 'old' }));
  folder = getSessionPath(root, id);
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const rename = (name: string) => saveSession({ ...loadSession(root, id)!, name });

function lockAsOtherProcess(ageSeconds: number): string {
  const lock = join(folder, '.session.lock');
  // The parent's number belongs to a living process other than this one, so the lock isn't free at
  // once.
  writeFileSync(lock, String(process.ppid));
  utimesSync(lock, Date.now() / 1000 - ageSeconds, Date.now() / 1000 - ageSeconds);
  return lock;
}

test('a slow save of a process that lives is waited for', async () => {
  // 20 seconds is well below the 120 after which a lock counts as abandoned.
  const lock = lockAsOtherProcess(20);
  const saving = rename('new');
  await nextTurn();
  expect(existsSync(`${getSessionFilePath(root, id)}.tmp`)).toBe(false);
  rmSync(lock);
  await saving;
  expect(loadSession(root, id)!.name).toBe('new');
});

test('a save keeps what another process has added meanwhile, and brings back nothing that was removed', async () => {
  const session = loadSession(root, id)!;
  const save = (...messages: StoredMessage[]) => saveSession({ ...session, messages });
  const at = (timestamp: number): StoredMessage => ({ id: `${timestamp}`, type: 'user', content: '', timestamp });
  await save(at(1), at(2));
  appendFileSync(getSessionFilePath(root, id), `${JSON.stringify(at(3))}\n`);
  // Message 2 was in the last save and is missing now, so it was removed. Message 3 was never
  // known here, so it is kept, and its time puts it between 1 and 4.
  await save(at(1), at(4));
  // The session in memory still lacks 3, so a second save must not take it for removed.
  await save(at(1), at(4));
  expect(loadSession(root, id)!.messages.map((each) => each.id)).toEqual(['1', '3', '4']);
});

test('a save that waits for the lock leaves no folder of a session that is deleted meanwhile', async () => {
  lockAsOtherProcess(0);
  const saving = rename('new');
  await nextTurn();
  await deleteSession(root, id);
  // Has to resolve: an error from the vanished folder is swallowed once the session counts as
  // deleted.
  await saving;
  expect(existsSync(folder)).toBe(false);
});

test('a folder that comes back after a deletion is saved again', async () => {
  cpSync(folder, join(root, 'backup'), { recursive: true });
  await deleteSession(root, id);
  cpSync(join(root, 'backup'), folder, { recursive: true });
  // A save does nothing while the folder is remembered as deleted, so the new name shows that this
  // was forgotten.
  await rename('back');
  expect(loadSession(root, id)!.name).toBe('back');
});
