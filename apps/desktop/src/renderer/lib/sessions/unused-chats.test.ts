/*
 * Checks when a chat that was left counts as unused: an untouched chat does, and changing a single
 * field is enough to keep it.
 */
import { expect, it } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { noteUsedChat, seemsUnused } from './unused-chats.ts';

const chat: Session = {
  id: 'new',
  workspaceId: 'w',
  workspaceName: '',
  lastMessageAt: 0,
  messages: [],
  isProcessing: false,
  begunWith: [],
};

it.each<[string, Partial<Session>, boolean]>([
  ['left as it was begun', {}, true],
  ['of a server that deletes whatever it is asked to', { begunWith: undefined }, false],
  ['with messages that are not loaded', { messageCount: 3 }, false],
  ['at work', { isProcessing: true }, false],
])('a chat %s', (_name, fields, expected) => {
  expect(seemsUnused({ ...chat, ...fields })).toBe(expected);
});

// The note stays in a module-wide set under the id `new`, so this has to run after the cases that
// share that id.
it('a chat whose first message is on its way', () => {
  noteUsedChat(chat.id);
  expect(seemsUnused(chat)).toBe(false);
});
