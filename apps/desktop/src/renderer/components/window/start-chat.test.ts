import { createStore } from 'jotai';
import { expect, test } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { isUntouchedChat } from '../../lib/sessions/unused-chats.ts';
import { createChatStarter, type ChatStartShell } from './start-chat.ts';

test.each([
  ['anywhere', {}, true],
  ['in a project', { project: 'p' }, true],
  ['from a link that sets it up', { workdir: '/taxes' }, false],
])('whether a chat that is begun %s goes when it is left without a word', async (where, params, expected) => {
  const session = { id: where, messages: [] as Session['messages'] } as Session;
  const shell = { isCompactMode: true, hasDraft: () => false, onCreateSession: async () => session };
  await createChatStarter(createStore(), () => shell as unknown as ChatStartShell)(params, {});
  expect(isUntouchedChat(session)).toBe(expected);
});
