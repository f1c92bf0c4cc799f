import { expect, it } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { isUntouchedChat, noteCreatedChat, noteUsedChat } from './unused-chats.ts';

const chat: Session = {
  id: 'new',
  workspaceId: 'w',
  workspaceName: '',
  lastMessageAt: 0,
  messages: [],
  isProcessing: false,
  workingDirectory: '/default',
};
const message = { id: 'm', role: 'user', content: 'hi', timestamp: 0 } as const;

it.each<[string, Partial<Session>, boolean]>([
  ['left as it was begun', {}, true],
  ['of another window', { id: 'other' }, false],
  ['with a message', { messages: [message] }, false],
  ['with messages that are not loaded', { messageCount: 3 }, false],
  ['at work', { isProcessing: true }, false],
  ['with a name', { name: 'Taxes' }, false],
  ['with a folder of its own', { workingDirectory: '/taxes' }, false],
  ['with a flag', { isFlagged: true }, false],
  ['with a mode of its own', { permissionMode: 'safe' }, false],
  ['with sources of its own', { enabledSourceSlugs: ['mail'] }, false],
  ['in a project', { projectId: 'p' }, false],
  ['without labels', { labels: [] }, true],
])('a chat %s', (_name, fields, expected) => {
  noteCreatedChat(chat);
  expect(isUntouchedChat({ ...chat, ...fields })).toBe(expected);
});

it('a chat whose first message is on its way', () => {
  noteCreatedChat(chat);
  noteUsedChat(chat.id);
  expect(isUntouchedChat(chat)).toBe(false);
});
