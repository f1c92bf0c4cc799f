/*
 * Drives SessionTitles with hand-made sessions, either through generate or through
 * startForFirstMessage, which returns before the title is made, so its tests poll with vi.waitFor.
 * An agent and a turn with output are in place from the start, so generate neither waits for them
 * nor builds a temporary agent. No title comes back in these tests, so rename is not reached and a
 * nearly empty engine is enough.
 */
import { setImmediate as nextTick } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import type { ManagedSession } from '../types.ts';
import { SessionTitles } from './titles.ts';

it('tells of a title that the provider refused by a warning, since an error would end the running turn', async () => {
  const emit = vi.fn();
  const titles = new SessionTitles({ events: { emit } } as never);
  // The text matches the pattern for provider failures; other errors are only logged.
  const agent = { generateTitle: () => Promise.reject(new Error('429 quota')) };
  const session = { id: 's', agent, turn: { hasOutput: true } } as unknown as ManagedSession;
  await titles.generate(session, 'Hello');
  const warning = { message: 'API error: 429 quota', level: 'warning' };
  expect(emit.mock.calls).toEqual([[session, 'info', expect.objectContaining(warning)]]);
});

it('makes the titles of chats that begin together one after the other, and none for a deleted one', async () => {
  const titles = new SessionTitles({} as never);
  const atWork: [string, number][] = [];
  let running = 0;
  const generateTitle = async (message: string) => {
    // Counts the open calls with this one: 1 when alone, 2 if another had not ended.
    atWork.push([message, ++running]);
    await nextTick();
    running--;
    return null;
  };
  const session = { agent: { generateTitle }, turn: { hasOutput: true } };
  for (const message of ['one', 'deleted', 'two', 'three']) {
    const messages = [{ role: 'user', content: message }];
    // The queue looks at isDeleted when the title's place comes up, then goes on to the next.
    titles.startForFirstMessage({ ...session, messages, isDeleted: message === 'deleted' } as never, { message });
  }
  await vi.waitFor(() => expect(atWork.at(-1)).toEqual(['three', 1]));
  expect(atWork).toEqual(['one', 'two', 'three'].map((message) => [message, 1]));
});

it('names a chat after its first question, not after a picture or a command before it', async () => {
  const generateTitle = vi.fn(async () => null);
  const titles = new SessionTitles({} as never);
  const session = { messages: [] as object[], agent: { generateTitle }, turn: { hasOutput: true } };
  for (const message of ['', '/model opus', 'Why is the sky blue?', 'And at night?']) {
    // "And at night?" starts no title, because the first message with usable words is still the
    // one before it.
    session.messages.push({ role: 'user', content: message });
    titles.startForFirstMessage(session as never, { message });
  }
  await vi.waitFor(() => expect(generateTitle.mock.calls).toEqual([['Why is the sky blue?', expect.anything()]]));
});

it('names a chat that begins with nothing but a skill after that skill', async () => {
  const generateTitle = vi.fn(async () => null);
  const message = '[skill:ws_1:tidy]';
  // The message has ws_1 where rawText has my-space, so the label replaces the range 0 to 17
  // instead.
  const badge = { type: 'skill', label: 'Tidy up', rawText: '[skill:my-space:tidy]', start: 0, end: message.length };
  const session = {
    messages: [{ role: 'user', content: message, badges: [badge] }],
    agent: { generateTitle },
    turn: { hasOutput: true },
  };
  new SessionTitles({} as never).startForFirstMessage(session as never, { message, options: { badges: [badge] } });
  await vi.waitFor(() => expect(generateTitle).toHaveBeenCalledWith('Tidy up', expect.anything()));
});
