/*
 * Checks what a window holds after its connection was cut and came back. Each test fills a real
 * jotai store with what the window had, stubs the desktop bridge with what the server has, and
 * runs `onConnected`. The stale flag says whether events were lost. The results are read from the
 * store's atoms, and in the last test from the log.
 */
import type { Message } from '@velto/core/index';
import { createStore } from 'jotai';
import { expect, it, onTestFinished, vi } from 'vitest';
import { panelStackAtom, type PanelStackEntry } from '../../atoms/panel-stack.ts';
import { backgroundTasksAtomFamily, type BackgroundTask } from '../../atoms/sessions/background-tasks.ts';
import {
  addSessionAtom,
  loadedSessionsAtom,
  sessionAtomFamily,
  sessionMetaMapAtom,
} from '../../atoms/sessions/sessions.ts';
import { desktopApi } from '../desktop-api.ts';
import { rendererLog } from '../diagnostics/logger.ts';
import { handleBackgroundTaskEvent } from './background-task-events.ts';
import { createSessionRecovery } from './session-recovery.ts';

const chat = { id: 's', workspaceId: 'w', workspaceName: '', lastMessageAt: 0, isProcessing: false, messages: [] };
const call = (toolUseId: string, toolStatus: Message['toolStatus']) => ({ role: 'tool', toolUseId, toolStatus });
/**
 * One id serves for the task and its tool call, so that a test can pair tasks with calls by a
 * single name.
 */
const running = (id: string): BackgroundTask => ({
  id,
  toolUseId: id,
  type: 'agent',
  status: 'running',
  startTime: 0,
  elapsedSeconds: 0,
});

/**
 * Stubs the bridge: the list holds just the one chat, and a request for messages gets the same
 * answer whatever id it names. The list mock is returned so that a test can make it fail.
 */
function serve(messages: object[] = []) {
  const getSessions = vi.fn(async () => [chat]);
  const getSessionMessages = async () => ({ ...chat, messages });
  const getActiveFlowRuns = async () => [];
  const getSessionPermissionModeState = async () => null;
  vi.stubGlobal('desktopAPI', { getSessions, getSessionMessages, getSessionPermissionModeState, getActiveFlowRuns });
  return getSessions;
}

// The chat is idle and no panel shows it, so it is its running tasks that have it refreshed.
it('background tasks that ended during an outage no longer run, also in a chat that is not on screen', async () => {
  serve([call('a', 'backgrounded'), call('b', 'completed'), call('c', 'error'), call('shell', 'completed')]);
  const store = createStore();
  store.set(addSessionAtom, chat);
  store.set(backgroundTasksAtomFamily('s'), ['a', 'b', 'c', 'shell'].map(running));
  // Taken before the spy replaces it. Looked up inside the mock, it would be the mock itself and
  // call itself without end.
  const { getSessionMessages } = desktopApi();
  vi.spyOn(desktopApi(), 'getSessionMessages').mockImplementation((id) => {
    // The server names what still runs ahead of its answer.
    const event = { type: 'shell_backgrounded', sessionId: id, toolUseId: 'shell', shellId: 'shell' } as const;
    handleBackgroundTaskEvent(store, event);
    return getSessionMessages(id);
  });
  await createSessionRecovery(store).onConnected(true);
  const statuses = store.get(backgroundTasksAtomFamily('s')).map(({ status }) => status);
  // In the order a, b, c, shell. The calls of b and shell are both 'completed', but shell was
  // named as running after the request began, so only b is orphaned.
  expect(statuses).toEqual(['running', 'orphaned', 'failed', 'running']);
});

// Each row holds the title, the texts in the window, those on the server, and those expected. In
// the second row the server has 'Go on' twice, so the failed one did arrive and its notice goes.
it.each([
  ['a message that repeats the last one', ['Go on', 'Go on!'], ['Go on'], ['Go on', 'Go on!']],
  ['none that arrived unheard', ['Go on', 'Go on!'], ['Go on', 'Go on'], ['Go on', 'Go on']],
  ['none that arrived before another', ['One!', 'Two!'], ['One', 'Two'], ['One', 'Two']],
])('after an outage the window still offers to send again %s', async (_what, here, there, expected) => {
  // All timestamps are equal and the ids differ between window and server, so neither can pair the
  // messages.
  const user = (content: string, id: string): Message => ({ id, role: 'user', content, timestamp: 0 });
  // An exclamation mark stands for the notice that the message could not be sent.
  const messages = here.flatMap((text, index) => {
    const message = user(text.replace('!', ''), `here-${index}`);
    return text.endsWith('!') ? [message, { ...user('!', `${message.id}-failed`), role: 'error' as const }] : message;
  });
  serve(there.map((text, index) => user(text, `there-${index}`)));
  const store = createStore();
  store.set(addSessionAtom, { ...chat, messages });
  // Only loaded chats are searched for unsent messages, and that search is what gets this chat
  // refreshed while it is off screen.
  store.set(loadedSessionsAtom, new Set(['s']));
  await createSessionRecovery(store).onConnected(true);
  const shown = store.get(sessionAtomFamily('s'))?.messages.map(({ content }) => content);
  // 'Go on!' stands for two messages, so the first row expects 'Go on', 'Go on', '!'.
  expect(shown).toEqual(expected.flatMap((text) => (text.endsWith('!') ? [text.slice(0, -1), '!'] : text)));
});

it.each([true, false])(
  'messages that are on their way or could not leave stay in a chat that had not loaded (stale: %s)',
  async (isStale) => {
    const message = (id: string, content: string, timestamp: number, role: Message['role'] = 'user') =>
      ({ id, role, content, timestamp }) satisfies Message;
    const failed = [message('here', 'Go on', 1e9), message('here-failed', 'No connection', 1e9, 'error')];
    const unsent = [...failed, { ...message('leaving', 'Look', 1e9), isPending: true }];
    // Same text as the failed message but far older, so it must not pass for that message having
    // arrived.
    const earlier = message('there', 'Go on', 0);
    serve([earlier]);
    const store = createStore();
    // The chat has to be on screen: without a stale connection only visible chats are loaded.
    store.set(panelStackAtom, [{ id: 'p', route: 'allSessions/session/s' } as PanelStackEntry]);
    store.set(addSessionAtom, { ...chat, messages: unsent });
    await createSessionRecovery(store).onConnected(isStale);
    expect(store.get(sessionAtomFamily('s'))?.messages).toEqual([earlier, ...unsent]);
  },
);

it('a recovery that was cut is repeated at the next connection, stale or not', async () => {
  // Only the first list request fails; the next one answers with the chat again.
  serve().mockRejectedValueOnce(new Error('Connection lost'));
  const store = createStore();
  const recovery = createSessionRecovery(store);
  await recovery.onConnected(true);
  expect(store.get(sessionMetaMapAtom).size).toBe(0);
  await recovery.onConnected(false);
  expect(store.get(sessionMetaMapAtom).has('s')).toBe(true);
});

it('the log tells which chats a refresh missed, by the first 25 of them', async () => {
  serve();
  const warn = vi.spyOn(rendererLog, 'warn').mockImplementation(() => undefined);
  // Restores the log also when an expectation fails.
  onTestFinished(() => warn.mockRestore());
  const store = createStore();
  // None of these 30 is in the served list, which holds only 's'. Asked for by name each gets an
  // answer, so no retry delays the test.
  for (let index = 0; index < 30; index++) store.set(addSessionAtom, { ...chat, id: `gone-${index}` });
  await createSessionRecovery(store).onConnected(true);
  expect(warn.mock.calls[0]?.[1]).toMatchObject({
    reason: 'stale-reconnect',
    before: { workspaces: { w: 30 } },
    missing: { count: 30, ids: { length: 25 }, truncated: true },
    added: { ids: ['s'] },
  });
});
