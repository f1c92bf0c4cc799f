import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createSession, listSessions, loadSession, saveSession } from './storage.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-sessions-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test('a created session lists, loads and takes messages', async () => {
  const { id } = await createSession(root, { name: 'First', labels: ['bug'] });
  const session = loadSession(root, id)!;
  await saveSession({ ...session, messages: [{ id: 'm1', type: 'user', content: 'Hello there', timestamp: 1 }] });
  expect(listSessions(root)).toMatchObject([{ id, name: 'First', preview: 'Hello there', messageCount: 1 }]);
});
