/*
 * Damages the first line of a saved session file in four ways and checks that the session survives
 * each. The messages stay intact, so a listing must still show the session, and the next save must
 * write a whole file, keep the damaged one as a copy and add a notice that names it.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { getSessionFilePath, getSessionPath } from '../paths.ts';
import { createSession, flagSession, listSessions, loadSession, saveSession } from '../storage.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'velto-recovery-'));
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

// The last element is the name still expected in the listing. Cutting 20 characters off the end
// spares the name, whose escaped quotes must be read back too.
describe.each<[string, (header: string) => string[], string | undefined]>([
  ['cut off', (header) => [header.slice(0, -20)], 'My "plan"'],
  ['missing', () => [], undefined],
  ['zeroed', () => ['\0\0\0\0'], undefined],
  ['something else', () => ['{"hello":1}'], undefined],
])('a header that is %s', (_name, damage, name) => {
  test.each([
    ['a whole save', (id: string) => saveSession({ ...loadSession(root, id)!, isFlagged: true })],
    ['a change of one field', (id: string) => flagSession(root, id)],
  ])('leaves the session listed, and whole after %s', async (_how, flag) => {
    const { id } = await createSession(root, { name: 'My "plan"' });
    const messages = ['one', 'two'].map((id) => ({ id, type: 'user' as const, content: id, timestamp: 5 }));
    await saveSession({ ...loadSession(root, id)!, messages });
    const [header, ...rest] = readFileSync(getSessionFilePath(root, id), 'utf8').split('\n');
    // An empty array drops the line altogether, so that a message comes first in the file.
    const damaged = [...damage(header!), ...rest].join('\n');
    writeFileSync(getSessionFilePath(root, id), damaged);

    // The header's own creation time is lost; 5 is the first message's timestamp.
    expect(listSessions(root)).toMatchObject([{ id, preview: 'one', createdAt: 5 }]);
    expect(listSessions(root)[0]!.name).toBe(name);
    await flag(id);
    const session = loadSession(root, id)!;
    expect(session.isFlagged).toBe(true);
    const copies = readdirSync(getSessionPath(root, id)).filter((file) => file.includes('unreadable'));
    // Exactly one copy may exist, though the damaged file is read several times before the save.
    expect(copies.map((copy) => readFileSync(join(getSessionPath(root, id), copy), 'utf8'))).toEqual([damaged]);
    expect(session.messages.map(({ content }) => content)).toEqual(['one', 'two', expect.stringContaining(copies[0]!)]);
  });
});
