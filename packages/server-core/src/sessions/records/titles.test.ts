/*
 * Drives SessionTitles with stub sessions and a stub generateTitle, so that the provider's answer
 * and its timing are in the test's hands. The cases cover a refused title, the queueing of several
 * chats and the choice of the message that a chat is named after.
 */
import { setImmediate as nextTick } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import type { ManagedSession } from '../types.ts';
import { SessionTitles } from './titles.ts';

it('tells of a title that the provider refused by a warning, since an error would end the running turn', async () => {
  const emit = vi.fn();
  const titles = new SessionTitles({ events: { emit } } as never);
  const agent = { generateTitle: () => Promise.reject(new Error('429 quota')) };
  const session = { id: 's', agent, turn: { hasOutput: true } } as unknown as ManagedSession;
  await titles.generate(session, 'Hello');
  // Comparing the full list of calls also proves that no other event was emitted.
  expect(emit.mock.calls).toEqual([[session, 'info', { message: 'API error: 429 quota', level: 'warning' }]]);
});

it('makes the titles of chats that begin together one after the other, and none for a deleted one', async () => {
  const titles = new SessionTitles({} as never);
  const atWork: [string, number][] = [];
  let running = 0;
  const generateTitle = async (message: string) => {
    // The count is taken on entry, so two overlapping calls would record a 2.
    atWork.push([message, ++running]);
    // Yielding here gives a second call the chance to start before this one ends.
    await nextTick();
    running--;
    return null;
  };
  const session = { messages: [{ role: 'user', content: '' }], agent: { generateTitle }, turn: { hasOutput: true } };
  for (const message of ['one', 'deleted', 'two', 'three'])
    titles.startForFirstMessage({ ...session, isDeleted: message === 'deleted' } as never, { message });
  await vi.waitFor(() => expect(atWork.at(-1)).toEqual(['three', 1]));
  expect(atWork).toEqual(['one', 'two', 'three'].map((message) => [message, 1]));
});

it('names a chat after its first question, not after a command before it', () => {
  const generateTitle = vi.fn(async () => null);
  const titles = new SessionTitles({} as never);
  // Both rounds share this array: the first sees the command alone, the second sees the command
  // and the question.
  const messages: object[] = [];
  for (const message of ['/model opus', 'Why is the sky blue?']) {
    messages.push({ role: 'user', content: message });
    titles.startForFirstMessage({ messages, agent: { generateTitle }, turn: { hasOutput: true } } as never, {
      message,
    });
  }
  return vi.waitFor(() => expect(generateTitle.mock.calls).toEqual([['Why is the sky blue?', expect.anything()]]));
});
