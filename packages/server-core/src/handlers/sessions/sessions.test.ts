import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { Session, SessionEvent, SessionFile, WorkspaceFile } from '@velto/shared/protocol/sessions';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';

const C = RPC_CHANNELS.sessions;
let handlers: TestHandlers;

beforeAll(async () => {
  freshConfigFolder();
  handlers = await startHandlers(({ message }) => [
    { type: 'text_complete', text: `Re: ${message}` },
    { type: 'complete' },
  ]);
});
afterAll(() => handlers.close());

const create = () => handlers.call<Session>(C.CREATE, handlers.engine.workspaceId, {});
const folderOf = (id: string) => handlers.engine.manager.getSessionPath(id)!;

it('tells a window of changed files in the session that it watches, and nobody else', async () => {
  const [one, two] = [await create(), await create()];
  const windows = [handlers.connect(), handlers.connect()];
  const heard = windows.map((window) => {
    const ids: unknown[] = [];
    window.on(C.FILES_CHANGED, (id) => ids.push(id));
    return ids;
  });
  await windows[0]!.invoke(C.WATCH_FILES, two.id);
  await windows[0]!.invoke(C.WATCH_FILES, one.id);
  await windows[1]!.invoke(C.WATCH_FILES, two.id);
  writeFileSync(join(folderOf(one.id), 'session.jsonl.note'), '');
  writeFileSync(join(folderOf(one.id), '.hidden'), '');
  await sleep(250);
  expect(heard).toEqual([[], []]);
  await handlers.call(C.SET_NOTES, one.id, 'Remember');
  await vi.waitFor(() => expect(heard).toEqual([[one.id], []]), 3000);
  await windows[0]!.invoke(C.UNWATCH_FILES);
  writeFileSync(join(folderOf(one.id), 'result.txt'), '');
  writeFileSync(join(folderOf(two.id), 'result.txt'), '');
  await vi.waitFor(() => expect(heard[1]).toEqual([two.id]), 3000);
  expect(heard[0]).toEqual([one.id]);
  expect(await handlers.call(C.GET_NOTES, one.id)).toBe('Remember');
});

it('lists the files of a session as a tree, and those of the workspace by what they are', async () => {
  const { id } = await create();
  const folder = folderOf(id);
  for (const name of ['attachments', 'plans', 'empty']) mkdirSync(join(folder, name), { recursive: true });
  for (const name of ['attachments/a.pdf', 'attachments/a_thumb.png', 'plans/p.md', 'out.txt', '.secret']) {
    writeFileSync(join(folder, name), 'x');
  }
  const tree = await handlers.call<SessionFile[]>(C.GET_FILES, id);
  expect(tree.map(({ name }) => name)).toEqual(['attachments', 'plans', 'out.txt']);
  const files = await handlers.call<WorkspaceFile[]>(RPC_CHANNELS.file.LIST_WORKSPACE_FILES);
  const own = files
    .filter(({ sessionId }) => sessionId === id)
    .map(({ name, category, origin }) => [name, category, origin]);
  expect(own.toSorted()).toEqual([
    ['a.pdf', 'attachments', 'upload'],
    ['out.txt', 'other', 'generated'],
    ['p.md', 'plans', 'generated'],
  ]);
});

it('answers a message when it is accepted, and changes sessions only by commands it knows', async () => {
  const { id } = await create();
  const events: SessionEvent[] = [];
  const window = handlers.connect();
  await window.invoke(C.GET);
  window.on(C.EVENT, (event) => events.push(event as SessionEvent));
  const answer = await handlers.call<{ accepted: boolean; messageId: string }>(C.SEND_MESSAGE, id, 'Hello');
  await vi.waitFor(() => expect(events.at(-1)?.type).toBe('complete'));
  const { messages } = await handlers.call<Session>(C.GET_MESSAGES, id);
  expect(answer).toEqual({ accepted: true, messageId: messages[0]!.id });
  await expect(handlers.call(C.COMMAND, id, { type: 'setThinkingLevel', level: 'wild' })).rejects.toThrow('Invalid');
  await expect(handlers.call(C.COMMAND, id, { type: 'explode' })).rejects.toThrow('Unknown session command: {"type"');
  await expect(handlers.call(C.COMMAND, id, { type: 'rename', name: 7 })).rejects.toThrow('Invalid session command');
  await handlers.call(C.COMMAND, id, { type: 'rename', name: 'Mine' });
  const sessions = await handlers.call<Session[]>(C.GET);
  expect(sessions.find((session) => session.id === id)).toMatchObject({ name: 'Mine', isProcessing: false });
});
