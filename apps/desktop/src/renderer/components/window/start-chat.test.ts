/*
 * Runs the chat starter on a real jotai store with a stubbed shell, and looks at what reaches
 * onCreateSession: the goesUnused flag in one test, the number of chats made in the other. The
 * shell is in compact mode, so the starter awaits the creation itself and leaves holdKeys out of
 * it.
 */
import { createStore } from 'jotai';
import { expect, test, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { addSessionAtom } from '../../atoms/sessions/sessions.ts';
import { createChatStarter, type ChatStartShell } from './start-chat.ts';

test.each([
  ['anywhere', {}, true],
  ['in a project', { project: 'p' }, true],
  ['from a link that sets it up', { workdir: '/taxes' }, false],
])('whether a chat that is begun %s goes when it is left without a word', async (where, params, expected) => {
  const session = { id: where, messages: [] as Session['messages'] } as Session;
  const onCreateSession = vi.fn(async () => session);
  const shell = { isCompactMode: true, hasDraft: () => false, onCreateSession };
  await createChatStarter(createStore(), () => shell as unknown as ChatStartShell)(params, {});
  expect(onCreateSession).toHaveBeenCalledWith(undefined, expect.objectContaining({ goesUnused: expected }));
});

test('a project has one unused chat, which serves as the new one until it is used', async () => {
  const store = createStore();
  const made: string[] = [];
  const onCreateSession = async (_workspaceId: string, { projectId }: { projectId?: string } = {}) => {
    // push returns the new length, so the ids run "1", "2", "3", while made keeps the project of
    // each chat in order.
    const session = {
      id: `${made.push(String(projectId))}`,
      projectId,
      messages: [] as Session['messages'],
    } as Session;
    // The starter looks the focused chat up in this store; without the entry each request would
    // make another chat.
    store.set(addSessionAtom, session);
    return session;
  };
  const shell = { isCompactMode: true, hasDraft: () => false, onCreateSession };
  const start = createChatStarter(store, () => shell as unknown as ChatStartShell);
  const asked: Record<string, string>[] = [{ project: 'p' }, { project: 'p' }, { project: 'q' }, {}, {}];
  for (const params of asked) await start(params, {});
  // The second "p" and the second empty request each find the chat made just before them.
  expect(made).toEqual(['p', 'q', 'undefined']);
});
