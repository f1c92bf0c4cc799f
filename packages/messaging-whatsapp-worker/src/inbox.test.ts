/*
 * Checks that an inbox which ends while two pictures of one sender still wait for the rest of
 * their album tells their chat of the loss, and only once.
 */
import { expect, it } from 'vitest';
import { Inbox } from './inbox.ts';
import type { LibraryMessage, WhatsAppLibrary } from './library.ts';

it('tells who has sent files, once, that they are lost when it ends before they are handed over', async () => {
  const told: string[][] = [];
  const library = { normalizeMessageContent: (content: LibraryMessage['message']) => content } as WhatsAppLibrary;
  const inbox = new Inbox(library, { deliver() {}, reply: async (...reply) => told.push(reply) });
  const origin = { channelId: 'home', senderId: 'me' };
  // Not awaited, since giveUpFiles has to run before the album pause is over.
  for (const messageId of ['1', '2'])
    void inbox.take({ key: {}, message: { imageMessage: {} } }, { ...origin, messageId });
  await inbox.giveUpFiles();
  expect(told).toEqual([['home', expect.stringContaining('closed before your message arrived')]]);
});
