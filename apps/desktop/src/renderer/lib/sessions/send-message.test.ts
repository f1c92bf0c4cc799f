/*
 * Drives sendSessionMessage against a real jotai store and a stubbed desktopAPI, then compares
 * what the chat of session 's' shows with the arguments that reached sendMessage. By default the
 * server accepts a message, the connection is up and the piece channel is not available; a test
 * changes one of these to take another path through storing, waiting, sending or failing. Some
 * tests go further along the same path, into processEvent, recallUnsent and saveBeforeClose, since
 * these work on the message that a send leaves in the store.
 */
import type { StoredAttachment } from '@velto/core/index';
import type { FileAttachment } from '@velto/shared/config/types';
import { createStore } from 'jotai';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Session } from '../../../shared/types.ts';
import { addSessionAtom, replaceLoadedSessionAtom, sessionAtomFamily } from '../../atoms/sessions/sessions.ts';
import { processEvent } from '../../event-processor/index.ts';
import { saveBeforeClose } from '../before-close.ts';
import { desktopApi } from '../desktop-api.ts';
import { setErrorSink } from '../error-reporter.ts';
import { recallUnsent, sendSessionMessage } from './send-message.ts';

const sendMessage = vi.fn();
const storeAttachment = vi.fn();
const isChannelAvailable = vi.fn();
const getTransportConnectionState = vi.fn();
let store: ReturnType<typeof createStore>;
let restore: () => void;
beforeEach(() => {
  store = createStore();
  // A failed send goes through reportError, so the tests of failures need a sink that swallows the
  // report.
  restore = setErrorSink(() => undefined);
  sendMessage.mockReset().mockResolvedValue({ accepted: true });
  storeAttachment.mockReset();
  // Without the piece channel needsFilesAgain holds, and the files travel in the third argument of
  // sendMessage. Tests that look there rely on this.
  isChannelAvailable.mockReset().mockReturnValue(false);
  // While connected, a file that can't be stored counts as lost and the message goes on. With
  // another status the whole send rejects instead.
  getTransportConnectionState.mockReset().mockResolvedValue({ status: 'connected' });
  vi.stubGlobal('desktopAPI', { sendMessage, storeAttachment, isChannelAvailable, getTransportConnectionState });
});
afterEach(() => {
  restore();
  // The family keeps its atoms by id outside the store, so a new store alone would not clear the
  // entry.
  sessionAtomFamily.remove('s');
});

const open = (fields: Partial<Session> = {}) =>
  store.set(addSessionAtom, {
    id: 's',
    workspaceId: 'w',
    workspaceName: '',
    lastMessageAt: 0,
    messages: [],
    isProcessing: false,
    ...fields,
  });
const read = () => store.get(sessionAtomFamily('s'))!;
const file = { id: 'f', name: 'a.pdf', storedPath: '/s/1_a.pdf' } as StoredAttachment;

describe('sending a message', () => {
  it('stops after the warning when it has no text and none of its files could be stored', async () => {
    open();
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    storeAttachment.mockRejectedValue(new Error('disk full'));
    // The message is shown while its file is being stored, then replaced by the warning: one file
    // lost and none stored leaves hasContent false, and deliver returns before it calls
    // sendMessage.
    await sendSessionMessage(store, { sessionId: 's', text: '', attachments: [{ name: 'a.png' } as FileAttachment] });
    expect(read().messages.map(({ role }) => role)).toEqual(['warning']);
    expect(sendMessage).not.toHaveBeenCalled();
  });

  it('shows it at once, under the id that the server hands back', async () => {
    open();
    const sent = sendSessionMessage(store, { sessionId: 's', text: 'hello' });
    // Even without files deliver first awaits storeAttachments, so sendMessage has not been called
    // yet when sendSessionMessage returns.
    await vi.waitFor(() => expect(sendMessage).toHaveBeenCalled());
    const [message] = read().messages;
    expect(message).toMatchObject({ role: 'user', content: 'hello', isPending: true });
    // In an idle chat isQueued stays undefined rather than false, because the message of another
    // sender may still come first.
    expect(message!.isQueued).toBeFalsy();
    expect(read()).toMatchObject({ isProcessing: true });
    expect(sendMessage.mock.calls[0]![4]).toMatchObject({ optimisticMessageId: message!.id, messageId: message!.id });
    await sent;
  });

  it('gives it back when a stop finds it behind the message of another sender, whom this window had not seen', async () => {
    open();
    await sendSessionMessage(store, { sessionId: 's', text: 'hello', storedAttachments: [file] });
    const message = read().messages[0]!;
    // The send found the chat idle and did not mark the message as waiting. The status of this
    // event is what tells the window that it does.
    const confirmed = { type: 'user_message', sessionId: 's', message, status: 'queued' } as const;
    const { state } = processEvent({ session: read(), streaming: null }, confirmed);
    const stopped = processEvent(state, { type: 'interrupted', sessionId: 's', queuedMessages: ['hello'] });
    expect(stopped.state.session.messages).toEqual([]);
    // The interrupted event carries nothing but the text, so the file has to come from the message
    // in the chat before that is removed.
    expect(stopped.effects).toEqual([{ type: 'restore_input', text: 'hello', attachments: [file] }]);
  });

  // The flag is both the state before the send and the one expected after it: deliver sets
  // isProcessing to true, and its failure puts back the wasBusy it had read before.
  it.each([
    ['leaves a running turn alone when it fails', true],
    ['ends the turn that it should have started when it fails', false],
  ])('%s', async (_name, isProcessing) => {
    open({ isProcessing });
    sendMessage.mockRejectedValue(new Error('no connection'));
    const sent = sendSessionMessage(store, { sessionId: 's', text: 'hello' });
    // Asked while the send is still under way, so that closing has to wait for it. The send
    // answers false, and so does this.
    const mayClose = saveBeforeClose();
    await sent;
    expect([read().isProcessing, await mayClose]).toEqual([isProcessing, false]);
    // A stop of that turn would drop what waits.
    expect(read().messages[0]!.isQueued).toBeFalsy();
    expect(read().messages.at(-1)).toMatchObject({
      role: 'error',
      content: 'Failed to send message: no connection',
    });
  });

  it('shows the chat as the server has it when that had taken the message the first time', async () => {
    open();
    const question = { id: 'question', role: 'user', content: 'hello', timestamp: 1 } as const;
    const messages = [question, { id: 'answer', role: 'assistant', content: 'Hi', timestamp: 2 }];
    // The send itself sets isProcessing to true, so false in the end shows that the fetched
    // session took its place.
    const getSessionMessages = async () => ({ ...read(), messages, isProcessing: false });
    vi.stubGlobal('desktopAPI', { ...desktopApi(), getSessionMessages });
    // The id makes the difference: after sendMessage resolves, a message with that id which is
    // still pending leads to refreshSession. Without an id nothing would match, and the chat would
    // not be fetched.
    await sendSessionMessage(store, { id: 'question', sessionId: 's', text: 'hello' });
    expect(read()).toMatchObject({ messages, isProcessing: false });
  });

  it('goes without the files that could not be stored, and names them', async () => {
    open();
    vi.spyOn(console, 'error').mockReturnValue();
    storeAttachment.mockImplementation(async (_id, { name }: FileAttachment) => {
      if (name === 'lost.txt') throw new Error('disk full');
      return { id: 'f', name, storedPath: `/stored/${name}`, resizedBase64: 'small' };
    });
    const attachments = ['kept.png', 'lost.txt'].map(
      (name) => ({ name, type: 'image', base64: 'large' }) as FileAttachment,
    );
    await sendSessionMessage(store, { sessionId: 's', text: 'look', attachments });
    // The warning takes its place before the message, in the spot where the message was first
    // shown.
    expect(read().messages.map(({ role }) => role)).toEqual(['warning', 'user']);
    expect(read().messages[0]!.content).toMatch(/: lost.txt, because disk full$/);
    // The size that the server answered, 'small', replaces the 'large' of the original, and the
    // lost file is left out.
    expect(sendMessage.mock.calls[0]![2]).toEqual([
      expect.objectContaining({ name: 'kept.png', base64: 'small', storedPath: '/stored/kept.png' }),
    ]);
  });

  it('keeps its files while the line is down, for when it is sent again', async () => {
    open();
    storeAttachment.mockRejectedValue(new Error('no connection'));
    // With the line down storeAttachments throws the first failure, before deliver drops the entry
    // in unsentFiles.
    getTransportConnectionState.mockResolvedValue({ status: 'reconnecting' });
    const attachments = [{ name: 'pasted.png' } as FileAttachment];
    expect(await sendSessionMessage(store, { sessionId: 's', text: '', attachments })).toBe(false);
    const [unsent, notice] = read().messages;
    expect([unsent!.attachments, notice!.role]).toMatchObject([attachments, 'error']);
    expect(sendMessage).not.toHaveBeenCalled();
    expect(recallUnsent(store, 's', unsent!).attachments).toEqual(attachments);
    // The failure notice goes together with its message, found by the id that sendFailureId
    // derives.
    expect(read().messages).toEqual([]);
  });

  it('takes along what the session has stored already', async () => {
    open();
    const storedAttachments = [{ name: 'a.png', storedPath: '/stored/a.png' } as StoredAttachment];
    await sendSessionMessage(store, { sessionId: 's', text: 'look', storedAttachments });
    expect(storeAttachment).not.toHaveBeenCalled();
    expect([sendMessage.mock.calls[0]![3], read().messages[0]!.attachments]).toEqual([
      storedAttachments,
      storedAttachments,
    ]);
  });

  it('carries the content of what models are shown, once', async () => {
    open();
    storeAttachment.mockImplementation(async (_id, { name }: FileAttachment) => ({
      name,
      storedPath: `/stored/${name}`,
      ...(name === 'photo' && { resizedBase64: 'small' }),
    }));
    const attachments = (['image', 'pdf', 'office'] as const).map((type) => ({
      ...({ type, name: type === 'image' ? 'photo' : type, base64: 'large', text: 'long' } as FileAttachment),
    }));
    await sendSessionMessage(store, { sessionId: 's', text: 'look', attachments });
    const [, , given, stored] = sendMessage.mock.calls[0]!;
    // The image has a resized copy, the pdf falls back to its own content, and the office file has
    // none since the agent reads it from its stored path.
    expect((given as FileAttachment[]).map(({ base64 }) => base64)).toEqual(['small', 'large', undefined]);
    // The resized content belongs in the third argument alone, neither in the stored files nor in
    // the chat.
    expect(JSON.stringify([stored, read().messages])).not.toContain('small');
    // A stop waits behind the message, so it has to be short wherever the server has the files already.
    isChannelAvailable.mockReturnValue(true);
    await sendSessionMessage(store, { sessionId: 's', text: 'look', attachments });
    expect(sendMessage.mock.calls[1]!.slice(2, 4)).toEqual([undefined, stored]);
  });

  it('names the plan that was on screen when it was sent, whatever came while its files were stored', async () => {
    open();
    const plan = (id: string) => ({ id, role: 'plan', content: '', timestamp: 0 }) as const;
    // findSeenRequest gives undefined for a chat that is not in loadedSessionsAtom, so this one
    // has to be put in as loaded.
    store.set(replaceLoadedSessionAtom, { ...read(), messages: [plan('seen')] });
    // The second plan arrives during the storing. An id looked up after that await would be
    // 'later'.
    storeAttachment.mockImplementation(async () => {
      store.set(replaceLoadedSessionAtom, { ...read(), messages: [...read().messages, plan('later')] });
      return { id: 'f', name: 'a.png' };
    });
    await sendSessionMessage(store, {
      sessionId: 's',
      text: 'Yes',
      attachments: [{ name: 'a.png' } as FileAttachment],
    });
    expect(sendMessage.mock.calls[0]![4]).toMatchObject({ seenRequestId: 'seen' });
  });

  it('is shown while its files are stored, no later one overtakes it, and the window closes after it', async () => {
    open();
    const storing = Promise.withResolvers<object>();
    storeAttachment.mockReturnValue(storing.promise);
    const attachments = ['large.png', 'large.png'].map((name) => ({ name, path: '/large.png' }) as FileAttachment);
    // Neither call is awaited, so the second finds the first in the queue. That alone has it shown
    // at once, as it has no files of its own.
    const sent = ['first', 'second'].map((text, index) =>
      sendSessionMessage(store, { sessionId: 's', text, ...(index === 0 && { attachments }) }),
    );
    // One timer turn lets both sends run until they are stuck: the first on its files, the second
    // on the departure of the first.
    await new Promise((resolve) => setTimeout(resolve));
    const shown = () => read().messages.map(({ content, attachments: files = [] }) => [content, files[0]?.storedPath]);
    expect(shown()).toEqual([
      ['first', '/large.png'],
      ['second', undefined],
    ]);
    // Pictures with one id would stay on the page, beside those that take their place.
    expect(new Set(read().messages[0]!.attachments!.map(({ id }) => id)).size).toBe(2);
    expect(sendMessage).not.toHaveBeenCalled();
    // The count is read when closing is allowed, so 2 means that it waited for both messages and
    // not just for the one with files.
    const sentBeforeClosing = saveBeforeClose().then(() => sendMessage.mock.calls.length);
    // Both files share this promise, so one call releases the whole queue.
    storing.resolve({ name: 'large.png', storedPath: '/stored/large.png' });
    await Promise.all(sent);
    expect(sendMessage.mock.calls.map(([, text]) => text)).toEqual(['first', 'second']);
    expect(shown()[0]).toEqual(['first', '/stored/large.png']);
    expect(await sentBeforeClosing).toBe(2);
  });
});
