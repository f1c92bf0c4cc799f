/*
 * Tests the order in which a chat's messages leave, and whether a text starts a run or answers an
 * open question. Each test opens a fake canvas in memory, sends through the real sendToChat and
 * then looks at the blocks and the recorded answers. Uploads hang until the test resolves storing,
 * which leaves room to send, change settings or bin the chat in between.
 */
import type { AirBlock, AirCanvas, CanvasAssetUpload } from '@velto/shared/air/spec';
import type { FileAttachment } from '@velto/shared/config/types';
import { createStore } from 'jotai';
import { afterEach, expect, it, vi } from 'vitest';
import { leavingTextsAtomFamily, nextSettingsAtomFamily } from '../../../atoms/air.ts';
import { sessionAtomFamily } from '../../../atoms/sessions/sessions.ts';
import type { Card } from '../plane/cards.ts';
import { block, sampleCanvas } from '../state/canvas-fixture.ts';
import { appendToGroup, updateBlocks } from '../state/edit-operations.ts';
import { sendToChat } from './send-to-chat.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  localStorage.clear();
});

/** A canvas whose edits need no server, and a store of files that is as slow as the test wants. */
function open(lastBlock: Partial<AirBlock>) {
  let canvas: AirCanvas = { ...sampleCanvas(), blocks: [block('a'), block('b', lastBlock)] };
  // Every edit replaces the canvas in this variable, so getState and the checks below read the
  // latest one.
  const change = (next: AirCanvas) => (canvas = next);
  const air = {
    workspaceId: 'w',
    canvasId: 'canvas',
    getState: () => ({ canvas }) as never,
    updateBlock: (id: string, patch: Partial<AirBlock>) => void change(updateBlocks(canvas, [id], patch)),
    appendToGroup: (groupId: string, prompt: string, settings?: object, files?: readonly string[]) => {
      // Numbered by the blocks there are: the first one appended to the two of the start is
      // next-2.
      const id = `next-${canvas.blocks.length}`;
      const before = canvas;
      change(appendToGroup(canvas, groupId, { id, createdAt: 1 }, { prompt, settings, files }));
      // An edit that adds nothing hands back the same canvas. The missing id is what makes
      // sendToChat throw.
      return canvas === before ? undefined : id;
    },
    // The block stays running for good, which is how sent() recognises a message that has left.
    runBlock: async (id: string, prompt?: string) =>
      void change(updateBlocks(canvas, [id], { prompt, status: 'running' })),
    cancelBlock: async (id: string) => void change(updateBlocks(canvas, [id], { status: 'idle' })),
  };
  // Holds back accepted uploads until a test resolves it.
  const storing = Promise.withResolvers<void>();
  const uploadAirCanvasAsset = async (
    _workspace: string,
    _canvas: string,
    { filename, relativePath }: CanvasAssetUpload,
  ) => {
    // Refused before the wait, so this upload can fail while an earlier one is still being stored.
    if (filename === 'refused.bin') throw new Error('Too large');
    await storing.promise;
    // The relative path is echoed because storeFile finds its own file by the folder in it.
    return [{ relativePath, absolutePath: '/stored' }];
  };
  const answerQuestion = vi.fn();
  vi.stubGlobal('desktopAPI', { uploadAirCanvasAsset, answerQuestion });
  const store = createStore();
  // The card keeps the blocks it was opened with. Questions are looked for by their status, while
  // the last block is looked up in the current canvas.
  const chat = {
    card: { id: 'chat', blocks: canvas.blocks } as unknown as Card,
    lastId: 'b',
    usualConnection: 'usual',
  };
  const send = (text: string, ...files: string[]) =>
    sendToChat(store, air, chat, {
      text,
      attachments: files.map((name) => ({ name, base64: 'AA==' }) as FileAttachment),
    });
  const choose = (permissionMode: 'safe' | 'allow-all') =>
    store.set(nextSettingsAtomFamily('chat'), { permissionMode });
  return {
    store,
    answerQuestion,
    storing,
    send,
    choose,
    bin: () => change(updateBlocks(canvas, ['a', 'b'], { deletedAt: 1 })),
    blocks: () => canvas.blocks,
    sent: () => canvas.blocks.filter(({ status }) => status === 'running'),
  };
}

/** Whose last block has asked something. */
function openWithQuestion(lastBlock: Partial<AirBlock>) {
  // The session id ties the block to the chat in the store, where findQuestion reads the messages.
  const canvas = open({ ...lastBlock, sessionId: 's' });
  const question = { id: 'm', role: 'question-request', content: '', timestamp: 1 } as const;
  const tell = (questionStatus: 'pending' | 'answered') => {
    const messages = [{ ...question, questionStatus, questionRequestId: 'q' } as const];
    const chat = { id: 's', workspaceId: 'w', workspaceName: '', lastMessageAt: 0, isProcessing: true, messages };
    canvas.store.set(sessionAtomFamily('s'), chat);
  };
  tell('pending');
  // Once answered, the question is no longer pending, so a message that waited behind the answer
  // finds none open.
  canvas.answerQuestion.mockImplementation(() => tell('answered'));
  return canvas;
}

it.each([
  ['a new chat', { prompt: '', permissionMode: 'safe' }],
  ['a chat that has begun', { status: 'done', permissionMode: 'safe' }],
] as const)('in %s no message overtakes one whose file is being stored, nor lends it its mode', async (_, last) => {
  // The first message takes the mode of the last block, as nothing else is chosen when it is sent.
  // The two later ones read allow-all at their own sending, and the first must not reset that
  // choice when it leaves.
  const { store, storing, send, choose, sent } = open(last);
  const leaving = () => store.get(leavingTextsAtomFamily('chat')).map(({ text }) => text);
  const first = send('first', 'large.bin');
  choose('allow-all');
  const later = [send('second'), send('third')];
  // Lets pending promise callbacks run, so that a message which failed to wait would show up in
  // sent().
  await new Promise((resolve) => setTimeout(resolve));
  expect(sent()).toEqual([]);
  // The later texts are listed although they carry no files, because they wait for the first.
  expect(leaving()).toEqual(['first\nlarge.bin', 'second', 'third']);
  storing.resolve();
  await Promise.all([first, ...later]);
  expect(leaving()).toEqual([]);
  expect(sent().map(({ prompt, files, permissionMode }) => [prompt, files, permissionMode])).toEqual([
    ['first', ['/stored'], 'safe'],
    ['second', undefined, 'allow-all'],
    ['third', undefined, 'allow-all'],
  ]);
});

it('lets the next one go when a file is refused, but not past those before it', async () => {
  const { storing, send, sent } = open({ status: 'done' });
  const first = send('first', 'large.bin');
  const refused = send('refused', 'refused.bin');
  const last = send('last');
  // The refusal arrives while the first upload still hangs, yet the last message must go on
  // waiting for the first.
  await expect(refused).rejects.toThrow('Too large');
  expect(sent()).toEqual([]);
  storing.resolve();
  await Promise.all([first, last]);
  expect(sent().map(({ prompt }) => prompt)).toEqual(['first', 'last']);
});

it('gives a message back whose chat is binned while its file is being stored', async () => {
  const { storing, send, bin } = open({ status: 'done' });
  const sending = send('Look at this', 'large.bin');
  // The send has already begun its upload here, so the chat disappears between storing the file
  // and appending the block.
  bin();
  storing.resolve();
  await expect(sending).rejects.toThrow();
});

it.each([
  [{ status: 'done' }, 'usual'],
  [{ status: 'done', llmConnection: 'own' }, 'own'],
] as const)('after a message with %o the next one names the connection %s', async (last, llmConnection) => {
  const { send, sent } = open(last);
  await send('next');
  expect(sent()).toMatchObject([{ llmConnection }]);
});

it.each([
  ['running', 1, 1],
  ['awaiting-answer', 1, 1],
  // Its run was stopped, and the question with it.
  ['idle', undefined, 0],
  // It runs again, and the question is that of its last run.
  ['queued', undefined, 0],
  ['running', 2, 0],
] as const)('while a question is open, a text is its answer: %s since %s', async (status, startedAt, answers) => {
  // The question has timestamp 1. A run started at 1 includes it, and one started at 2 does not.
  const { answerQuestion, send } = openWithQuestion({ status, startedAt });
  await send('The west');
  expect(answerQuestion.mock.calls).toEqual(Array(answers).fill(['s', 'The west', false, 'q']));
});

// With a file, the answer is the text and the stored path on separate lines, and no block is
// added. The command cancels the waiting block instead and runs in a new one, hence idle and then
// running.
it.each([
  ['this one', ['invoice.pdf'], ['s', 'this one\n/stored', false, 'q'], ['awaiting-answer']],
  ['/model haiku', [], undefined, ['idle', 'running']],
] as const)('sent to an open question, "%s" with %j leads to %j and %j', async (text, files, answer, statuses) => {
  const { answerQuestion, storing, send, blocks } = openWithQuestion({ status: 'awaiting-answer', startedAt: 1 });
  storing.resolve();
  await send(text, ...files);
  expect(answerQuestion.mock.lastCall).toEqual(answer);
  // Leaves out the first block, which takes no part in this.
  const [, ...asked] = blocks();
  expect(asked.map(({ status }) => status)).toEqual(statuses);
});

it('of two texts that are sent to an open question, the first is its answer, however long its file takes', async () => {
  // Both texts find the question open when they are sent. The second looks again after the first
  // has left, finds it answered and becomes a message of its own.
  const { answerQuestion, storing, send, sent } = openWithQuestion({ status: 'awaiting-answer', startedAt: 1 });
  const sending = [send('this one', 'large.bin'), send('and thanks')];
  storing.resolve();
  await Promise.all(sending);
  expect(answerQuestion.mock.calls).toEqual([['s', 'this one\n/stored', false, 'q']]);
  expect(sent().map(({ prompt }) => prompt)).toEqual(['and thanks']);
});
