/*
 * Seeds a chat on disk that is long enough for new messages to be appended as single lines, then
 * sends to it through a second engine and reads the file back. What counts is the state of the
 * file when the sender's acknowledgement fires, since a crash right then would leave just that.
 * Each test opens its own chat, which is deleted when the test ends.
 */
import { appendFileSync, readFileSync, statSync } from 'node:fs';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import { readSessionFile, writeSessionJsonl } from '@velto/shared/sessions/format/jsonl';
import { getSessionFilePath } from '@velto/shared/sessions/paths';
import { sampleMessages } from '@velto/test-kit/sample-chat';
import { expect, onTestFinished, test } from 'vitest';
import { startEngine } from '../engine-fixture.ts';

/**
 * Above the 200 messages from which `SessionHistory` appends a line instead of writing the whole
 * conversation at once.
 */
const LENGTH = 400;

async function openLongChat() {
  const first = await startEngine(() => []);
  const { id } = await first.manager.createSession(first.workspaceId, { name: 'Long' });
  await first.close();
  const file = getSessionFilePath(getWorkspaces()[0]!.rootPath, id);
  // The first engine is closed by now, so neither its memory nor a late save can replace these
  // messages; the second one finds them on disk.
  await writeSessionJsonl(file, { ...readSessionFile(file)!.session, messages: sampleMessages(LENGTH, 1e12) });
  const engine = await startEngine(() => [{ type: 'text_complete', text: 'Answer' }, { type: 'complete' }]);
  onTestFinished(async () => {
    await engine.manager.deleteSession(id);
    await engine.close();
  });
  const added = () =>
    readSessionFile(file)!
      .session.messages.slice(LENGTH)
      .map(({ content }) => content);
  /** What a crash would leave at the moment in which the sender is told that the message was taken. */
  const send = async (text: string) => {
    let left = { added: [''], inode: 0 };
    const onAck = () => void (left = { added: added(), inode: statSync(file).ino });
    await engine.manager.sendMessage(id, text, null, null, null, onAck);
    return left;
  };
  return { id, manager: engine.manager, file, added, send, flush: () => engine.manager.flushSession(id) };
}

test('a message to a long chat is on disk without a rewrite, and there once after the next one', async () => {
  const { file, added, send, flush } = await openLongChat();
  const inode = statSync(file).ino;
  // The same inode means that the file was extended in place and not replaced by a new one.
  expect(await send('One')).toEqual({ added: ['One'], inode });
  await flush();
  expect(added()).toEqual(['One', 'Answer']);
  expect(JSON.parse(readFileSync(file, 'utf8').split('\n')[0]!).messageCount).toBe(LENGTH + 2);
});

test('the end of a chat is the same before and after all of it was read', async () => {
  const { id, manager } = await openLongChat();
  // Read before `getSession` loads the whole chat, and again after it. Asked for 10, it gives 12
  // messages both times.
  const end = (await manager.getSessionEnd(id, 10))!.messages;
  expect(end).toEqual((await manager.getSession(id))!.messages.slice(-12));
  expect((await manager.getSessionEnd(id, 10))!.messages).toEqual(end);
});

test('it never overtakes an answer that is not written yet', async () => {
  const { send } = await openLongChat();
  await send('One');
  // A line is appended only if the file's noted end is the message right before it; otherwise the
  // whole conversation is written, "Answer" included.
  expect((await send('Two')).added).toEqual(['One', 'Answer', 'Two']);
});

test('it is not glued to a line that a crash has cut', async () => {
  const { file, send } = await openLongChat();
  // Without a line break at its end, this would swallow a line put straight after it, and "One"
  // would be lost with it.
  appendFileSync(file, '{"id":"msg-cut","type":"us');
  expect((await send('One')).added).toEqual(['One']);
});
