/*
 * Passes server events through createSessionEventIntake, with a real event processor and a new
 * jotai store for each test, and checks the two places where they end up: the atoms that views
 * read and the callbacks that tell the user. Events are sent one after another and mostly checked
 * right away, so a test is a short history of one chat, and the order of its events matters. Only
 * where a session has to be fetched does a test wait for the store to change.
 */
import type { Message } from '@velto/core/index';
import type { PermissionRequest, SessionEvent } from '@velto/shared/protocol/sessions';
import { createStore } from 'jotai';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { backgroundFinishedAtom, backgroundTasksAtomFamily } from '../../atoms/sessions/background-tasks.ts';
import { taskRunsAtom } from '../../atoms/board.ts';
import { pushPanelAtom } from '../../atoms/panel-stack.ts';
import { pendingPermissionsAtom } from '../../atoms/sessions/session-requests.ts';
import {
  addSessionAtom,
  replaceLoadedSessionAtom,
  sessionAtomFamily,
  sessionMetaMapAtom,
} from '../../atoms/sessions/sessions.ts';
import { createEventProcessor } from '../../event-processor/use-event-processor.ts';
import { deleteChat } from './delete-chat.ts';
import { sendSessionMessage } from './send-message.ts';
import { createSessionEventIntake } from './session-event-intake.ts';

/**
 * A turn is running by default, so that a complete event has something to end.
 */
const session = (id: string, fields: Partial<Session> = {}): Session => ({
  id,
  workspaceId: 'w',
  workspaceName: '',
  lastMessageAt: 0,
  messages: [],
  isProcessing: true,
  ...fields,
});
/**
 * The id doubles as toolUseId, by which results and permission requests refer to the call. Tool
 * and file are the same for all calls.
 */
const call = (id: string): Message =>
  ({
    id,
    role: 'tool',
    content: '',
    timestamp: 1,
    toolUseId: id,
    toolName: 'Write',
    toolInput: { file_path: '/p/notes.md' },
  }) as Message;
const request = (requestId: string, toolUseId: string): PermissionRequest =>
  ({
    requestId,
    sessionId: 's',
    toolUseId,
    toolName: 'Write',
    command: '/p/notes.md',
    description: '',
  }) as PermissionRequest;

let store: ReturnType<typeof createStore>;
const callbacks = {
  trackSessionActivity: vi.fn(),
  restoreInput: vi.fn(),
  showError: vi.fn(),
  onComplete: vi.fn(),
  onPermissionRequest: vi.fn(),
  onDeletedElsewhere: vi.fn(),
};
const getSessionMessages = vi.fn();
let take: (event: SessionEvent) => void;
beforeEach(() => {
  store = createStore();
  for (const callback of Object.values(callbacks)) callback.mockReset();
  // Tests that need other calls of the API replace this stub as a whole, getSessionMessages
  // included.
  vi.stubGlobal('desktopAPI', { getSessionMessages });
  // The processor is made anew with the store, so no half-streamed answer of an earlier test
  // carries over.
  take = createSessionEventIntake({ store, processor: createEventProcessor(), ...callbacks });
});
afterEach(() => {
  for (const id of ['s', 'new']) sessionAtomFamily.remove(id);
});

/**
 * The default session comes first in the object, so an event that names its own sessionId
 * overrides it. The cast lets tests leave out fields that they don't need.
 */
const send = (event: Record<string, unknown>) => take({ sessionId: 's', ...event } as unknown as SessionEvent);
/**
 * Gives undefined, not an empty list, when the map has no entry for the chat.
 */
const pending = () =>
  store
    .get(pendingPermissionsAtom)
    .get('s')
    ?.map(({ requestId }) => requestId);

describe('events of the server', () => {
  it('bring the mode of a chat to its record, by which views choose it and which its branches take over', () => {
    store.set(addSessionAtom, session('s', { permissionMode: 'allow-all' }));
    const change = { type: 'permission_mode_changed', changedAt: 'now', changedBy: 'user' };
    send({ ...change, permissionMode: 'safe', modeVersion: 2 });
    // It arrives last but has the lower version, 1 after 2, so the mode has to stay 'safe'.
    send({ ...change, permissionMode: 'ask', modeVersion: 1 });
    expect(store.get(sessionAtomFamily('s'))?.permissionMode).toBe('safe');
    // The session and its record in the list are separate atoms, and a change that reached just
    // one would leave views in disagreement.
    expect(store.get(sessionMetaMapAtom).get('s')?.permissionMode).toBe('safe');
  });

  it('bring questions to the window, which go once they are answered, their call has a result or the turn is over', () => {
    // All about the same file: only the id tells the questions apart.
    const messages = [call('a'), call('b')];
    store.set(addSessionAtom, session('s', { messages }));
    send({ type: 'permission_request', request: request('r1', 'a') });
    send({ type: 'permission_request', request: request('r2', 'b') });
    send({ type: 'permission_request', request: request('r3', 'c') });
    // Repeated to a window that loads the chat again, which must not tell the user of it once more.
    send({ type: 'permission_request', request: request('r1', 'a') });
    // Four requests were sent, but r1 came twice, which leaves three to announce.
    expect(callbacks.onPermissionRequest).toHaveBeenCalledTimes(3);
    // Answered in another window.
    send({ type: 'permission_answered', requestId: 'r1' });
    expect(pending()).toEqual(['r2', 'r3']);
    // Both open questions are about the same tool and file. The result names call 'b', so r2 goes
    // and r3 stays.
    send({ type: 'tool_result', toolUseId: 'b', toolName: 'Write', result: 'ok' });
    expect(pending()).toEqual(['r3']);
    // No call 'c' is in the chat and no result for it comes, so the end of the turn is what clears
    // r3.
    send({ type: 'complete' });
    expect(pending()).toBeUndefined();
    expect(callbacks.onComplete).toHaveBeenCalledWith(expect.objectContaining({ id: 's', isProcessing: false }));
  });

  // Each row holds the text in the composer, the wait in milliseconds and the expected
  // seenRequestId. Someone who was already writing when the question came has not read it after
  // 100 ms, but has after 600.
  it.each([
    ['Yes', 100, ''],
    ['Yes', 600, 'q'],
    ['', 100, 'q'],
  ])(
    'bring a question to who has written "%s" and sends %i ms later: what they have read is "%s"',
    async (begun, ms, seenRequestId) => {
      const sendMessage = vi.fn(async () => ({ accepted: true }));
      // With the channel available the third argument of sendMessage is undefined. Otherwise it
      // would be an empty list, and the expectation below would fail.
      vi.stubGlobal('desktopAPI', { sendMessage, isChannelAvailable: () => true });
      // An element has to be in the document to take the focus, and it is removed afterwards so
      // that later tests don't find a composer with text.
      const composer = document.body.appendChild(document.createElement('textarea'));
      onTestFinished(() => composer.remove());
      composer.value = begun;
      composer.focus();
      // The chat must count as loaded, or findSeenRequest would give undefined whatever had been
      // read.
      store.set(replaceLoadedSessionAtom, session('s'));
      // The question arrives at 1000 on this fixed clock and the answer leaves at 1100 or 1600, so
      // the result does not depend on how fast the test runs.
      const clock = vi.spyOn(performance, 'now').mockReturnValue(1000);
      onTestFinished(() => clock.mockRestore());
      send({ type: 'question_request', message: { id: 'q', role: 'question-request', content: '' } });
      clock.mockReturnValue(1000 + ms);
      await sendSessionMessage(store, { sessionId: 's', text: 'Yes' });
      expect(sendMessage).toHaveBeenCalledWith('s', 'Yes', undefined, [], expect.objectContaining({ seenRequestId }));
    },
  );

  it('tell once of a turn that ends with a question, and not before the question is there', () => {
    store.set(addSessionAtom, session('s'));
    // The turn is over, but its question is still to come. Telling of it here would announce a
    // chat that has nothing to answer yet.
    send({ type: 'complete', isHandedOff: true });
    expect(callbacks.onComplete).not.toHaveBeenCalled();
    send({ type: 'question_request', message: { id: 'q', role: 'question-request', content: 'Which one?' } });
    // This second complete is the one that is announced, and the count of one covers both.
    send({ type: 'complete' });
    expect(callbacks.onComplete).toHaveBeenCalledOnce();
  });

  it('take the mark of an open question from a chat that was never opened here, when a phone stops it', () => {
    store.set(addSessionAtom, session('s', { awaitsUser: true }));
    // The chat holds no message with the id 'q', so the mark has to be cleared without finding the
    // question.
    send({ type: 'question_answered', requestId: 'q', answer: '', cancelled: true });
    expect(store.get(sessionMetaMapAtom).get('s')?.awaitsUser).toBe(false);
  });

  it('do not announce what happens in a hidden session', () => {
    store.set(addSessionAtom, session('s', { hidden: true }));
    send({ type: 'permission_request', request: request('r1', 'x') });
    send({ type: 'complete' });
    expect(callbacks.onPermissionRequest).not.toHaveBeenCalled();
    expect(callbacks.onComplete).not.toHaveBeenCalled();
  });

  it("leave it to a task's run to tell of its steps, and tell what its user has them do later", () => {
    // The node ties the chat to the task: its sessionId is the one that completes.
    const nodes = [{ id: 'a', state: 'running', sessionId: 's', attempt: 1 }];
    store.set(addSessionAtom, session('s'));
    store.set(taskRunsAtom, { t: { slug: 't', status: 'running', nodes } as never });
    send({ type: 'complete' });
    expect(callbacks.onComplete).not.toHaveBeenCalled();
    // With the run completed and its step done, a further turn in the same chat is the user's
    // doing and is announced as in any other chat.
    store.set(taskRunsAtom, {
      t: { slug: 't', status: 'completed', nodes: [{ ...nodes[0], state: 'done' }] } as never,
    });
    send({ type: 'complete' });
    expect(callbacks.onComplete).toHaveBeenCalledOnce();
  });

  it('add a session that another window made, and take away a deleted one', async () => {
    getSessionMessages.mockResolvedValue(session('new', { name: 'From afar' }));
    // The event brings just the id. The session is fetched, so its name turns up in the list
    // later.
    send({ type: 'session_created', sessionId: 'new' });
    await vi.waitFor(() => expect(store.get(sessionMetaMapAtom).get('new')?.name).toBe('From afar'));
    // The end of a turn that comes with a deletion is not announced as a finished one.
    send({ type: 'complete', sessionId: 'new', isDeleted: true });
    expect(callbacks.onComplete).not.toHaveBeenCalled();
    send({ type: 'session_deleted', sessionId: 'new' });
    expect(store.get(sessionMetaMapAtom).has('new')).toBe(false);
    // The callback gets the session itself, as its name can no longer be looked up in the list.
    expect(callbacks.onDeletedElsewhere).toHaveBeenCalledWith(expect.objectContaining({ name: 'From afar' }));
  });

  it('tell of a deletion only when nobody here was asked', async () => {
    // The event comes in before the call for the deletion has resolved, so the intake must know by
    // then that this window asked for it.
    const deleteSession = async (sessionId: string) => send({ type: 'session_deleted', sessionId });
    vi.stubGlobal('desktopAPI', { deleteSession });
    store.set(addSessionAtom, session('s'));
    await deleteChat('s');
    expect(store.get(sessionMetaMapAtom).has('s')).toBe(false);
    expect(callbacks.onDeletedElsewhere).not.toHaveBeenCalled();
  });

  it('leave open chats as they are when a new session is gone before it is fetched', async () => {
    // The list gives the chat with a new name but without messages. Taking it over as it is would
    // empty a chat that is open.
    const getSessions = async () => [session('s', { name: 'Listed anew' })];
    // No session comes back for the new id, which leads to the whole list being fetched instead.
    vi.stubGlobal('desktopAPI', { getSessionMessages: async () => null, getSessions });
    store.set(replaceLoadedSessionAtom, session('s', { messages: [call('a')] }));
    send({ type: 'session_created', sessionId: 'new' });
    await vi.waitFor(() => expect(store.get(sessionMetaMapAtom).get('s')?.name).toBe('Listed anew'));
    expect(store.get(sessionAtomFamily('s'))?.messages).toHaveLength(1);
  });

  it('wake neither the list nor another chat with more text of an answer', () => {
    for (const id of ['s', 'new']) store.set(addSessionAtom, session(id, { labels: ['bug'] }));
    // The first piece starts the answer before anyone subscribes, so what is counted below is the
    // growth of an existing message.
    send({ type: 'text_delta', delta: 'The', turnId: 't' });
    const [others, own] = [vi.fn(), vi.fn()];
    store.sub(sessionMetaMapAtom, others);
    store.sub(sessionAtomFamily('new'), others);
    store.sub(backgroundTasksAtomFamily('s'), others);
    store.sub(sessionAtomFamily('s'), own);
    for (let delta = 0; delta < 10; delta++) send({ type: 'text_delta', delta: ' word', turnId: 't' });
    // Ten pieces wake the chat's own subscriber ten times, once for each. The list, the other chat
    // and the background tasks share one counter, which must stay at 0.
    expect([own.mock.calls.length, others.mock.calls.length]).toEqual([10, 0]);
  });

  it('queue a chat that finished out of sight, once, and none that is on screen', () => {
    for (const id of ['s', 'new']) store.set(addSessionAtom, session(id));
    // The panel puts 'new' on screen, so its end needs no entry. 's' ends twice and still gets a
    // single one.
    store.set(pushPanelAtom, { route: 'allSessions/session/new' });
    for (const sessionId of ['s', 'new', 's']) send({ type: 'complete', sessionId });
    expect(store.get(backgroundFinishedAtom).map(({ sessionId }) => sessionId)).toEqual(['s']);
  });

  it.each([
    [{ type: 'error', error: 'Rate limited' }, 'failed'],
    [{ type: 'question_request', message: { id: 'q', role: 'question-request', questionStatus: 'pending' } }, 'asks'],
    [{ type: 'text_complete', text: 'Done', turnId: 't' }, undefined],
  ])('say of a chat out of sight what %j has made of it', (last, outcome) => {
    store.set(
      addSessionAtom,
      session('s', { messages: [{ id: 'a', role: 'assistant', content: 'Earlier' } as Message] }),
    );
    // This first end already queues the chat. What follows has to change that entry rather than
    // add another, as the list is matched with exactly one.
    send({ type: 'complete' });
    send(last);
    send({ type: 'complete' });
    expect(store.get(backgroundFinishedAtom)).toMatchObject([{ sessionId: 's', outcome }]);
  });

  // Each row starts from one running task, 'task', begun by call 'u'. A second start for the same
  // call adds none, and a result that names an agentId leaves it running while a plain one removes
  // it. A complete without backgroundTasksAlive makes it 'orphaned'.
  it.each([
    [{ type: 'task_backgrounded', taskId: 'again', toolUseId: 'u' }, ['running']],
    [{ type: 'tool_result', toolUseId: 'u', result: 'Started. agentId: a-1' }, ['running']],
    [{ type: 'tool_result', toolUseId: 'u', result: 'All done' }, []],
    [{ type: 'task_completed', taskId: 'task', status: 'failed' }, ['failed']],
    [{ type: 'shell_killed', shellId: 'task' }, ['stopped']],
    [{ type: 'interrupted' }, ['running']],
    [{ type: 'complete', backgroundTasksAlive: true }, ['running']],
    [{ type: 'complete' }, ['orphaned']],
  ])('after %j leave a background task as %j', (event, statuses) => {
    store.set(addSessionAtom, session('s'));
    send({ type: 'task_backgrounded', taskId: 'task', toolUseId: 'u' });
    send(event);
    expect(store.get(backgroundTasksAtomFamily('s')).map(({ status }) => status)).toEqual(statuses);
  });

  it('put the texts of stopped messages back into the input', () => {
    store.set(addSessionAtom, session('s'));
    const message = { id: 'i', role: 'info', content: 'Response interrupted', timestamp: 1 };
    send({ type: 'interrupted', message, queuedMessages: ['one', 'two'] });
    // The texts are joined in order with a blank line between them. The chat holds no messages
    // that could bring files, so the list of these is empty.
    expect(callbacks.restoreInput).toHaveBeenCalledWith('s', 'one\n\ntwo', []);
  });
});
