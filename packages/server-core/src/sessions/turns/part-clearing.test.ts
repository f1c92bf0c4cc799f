/*
 * Sends "/clear" with further text and a file while the agent is still answering "Hello". For one
 * provider type the message becomes two turns, for the other it stays whole; in both, the file and
 * its badge must end up with the text that mentions them.
 */
import type { StoredAttachment } from '@velto/core/index';
import { addLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, onTestFinished } from 'vitest';
import { startEngine } from '../engine-fixture.ts';

it.each([
  ['anthropic', ['/clear', 'Read @a']],
  ['pi', ['/clear Read @a']],
] as const)('has an agent at work forget, and then answer: %s', async (providerType, asked) => {
  freshConfigFolder();
  const gate = Promise.withResolvers<void>();
  const engine = await startEngine(async function* ({ message }) {
    // Holds the first answer back until the second message is in; once open, it delays no later
    // turn.
    await gate.promise;
    yield { type: 'text_complete', text: `Re: ${message}` };
    yield { type: 'complete' };
  });
  onTestFinished(() => engine.close());
  addLlmConnection({ slug: 'one', name: 'One', providerType, authType: 'none' });
  const { manager, workspaceId } = engine;
  const { id } = await manager.createSession(workspaceId, { llmConnection: 'one' });
  // Not awaited, as this answer can't end before the gate opens further down.
  void engine.ask(id, 'Hello');
  const file = { id: 'f', name: 'a.png', storedPath: '/a.png' } as StoredAttachment;
  const badge = { type: 'file', label: 'a', rawText: '@a', start: 12, end: 14 };
  const options = { messageId: 'mine', optimisticMessageId: 'mine', badges: [badge] };
  await manager.sendMessage(id, '/clear Read @a', null, [file], options);
  gate.resolve();
  await engine.heard('complete', id);
  const { messages } = (await manager.getSession(id))!;
  expect(messages.map(({ content }) => content)).toEqual(['Hello', ...asked].flatMap((text) => [text, `Re: ${text}`]));
  const last = messages.findLast(({ role }) => role === 'user')!;
  expect(last.attachments).toMatchObject([{ name: 'a.png' }]);
  expect(last.badges!.map(({ start, end }) => last.content.slice(start, end))).toEqual(['@a']);
  // After a split, the sender's id stays with the first part, "/clear".
  expect(messages[2]!.id).toBe('mine');
});
