/*
 * Drives the session handlers over their channels with a scripted agent, and checks the answers,
 * the events that windows hear and what lies on the disk. All tests share one running set of
 * handlers and its workspace, so they make chats of their own and look for them by id or count
 * from where they started. The last test closes that set and starts another without the script, so
 * a test that needs the script has to come before it.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createCanvas, uploadCanvasAsset } from '@velto/shared/air/storage/index';
import { saveLabelConfig } from '@velto/shared/labels/config';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { IMessagingGatewayRegistry, MessagingBinding } from '@velto/shared/protocol/messaging';
import { unpackFiles } from '@velto/shared/protocol/packed-files';
import type {
  SendMessageResult,
  Session,
  SessionEvent,
  SessionEventOf,
  SessionFile,
  WorkspaceFile,
} from '@velto/shared/protocol/sessions';
import { loadSession } from '@velto/shared/sessions/storage';
import { SWITCHES } from '@velto/shared/sessions/types';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { rootOf } from '../../domain/workspaces.ts';
import type { Script } from '../../sessions/engine-fixture.ts';
import type { HandlerWindowManager } from '../deps.ts';
import { startHandlers, type TestHandlers } from '../handlers-fixture.ts';
import { deleteUnusedChats } from './unused.ts';

const C = RPC_CHANNELS.sessions;
let handlers: TestHandlers;
/** Chats that go on in a phone. */
const paired: string[] = [];

beforeAll(async () => {
  freshConfigFolder();
  // The text of a message picks the course of its turn: "Wait" hangs until it is stopped, "Ask"
  // puts a question first, and anything else is answered at once with "Re: " and the text.
  const script: Script = async function* ({ message, agent, stopped }) {
    if (message === 'Wait') await stopped;
    if (message === 'Ask') {
      agent.onPermissionRequest?.({ requestId: 'r1', toolName: 'Bash', command: 'make', description: '' });
      // Holds the turn open until an answer is the agent's latest call, so a window that connects
      // late still finds the question open.
      await vi.waitFor(() => expect(agent.calls.at(-1)).toMatch('respondToPermission'));
    }
    yield { type: 'text_complete', text: `Re: ${message}` };
    yield { type: 'complete' };
  };
  // Reads the list anew at each call, so a test can pair a chat after the start by adding its id.
  const getBindings = () => paired.map((sessionId) => ({ sessionId }) as MessagingBinding);
  handlers = await startHandlers(script, {
    messagingRegistry: { getBindings } as unknown as IMessagingGatewayRegistry,
  });
});
// Looks the variable up when it runs, so it closes the handlers that the last test started and not
// the ones it closed itself.
afterAll(() => handlers.close());

const create = () => handlers.call<Session>(C.CREATE, handlers.engine.workspaceId, {});
/** As the window's "New chat" does. */
const begin = () => handlers.call<Session>(C.CREATE, handlers.engine.workspaceId, { goesUnused: true });
/**
 * Sends the two commands one after the other, so the chat ends up without its flag.
 */
async function flagForAMoment(id: string) {
  for (const type of ['flag', 'unflag']) await handlers.call(C.COMMAND, id, { type });
}
/**
 * Only for chats that exist: the path of a deleted one is null.
 */
const folderOf = (id: string) => handlers.engine.manager.getSessionPath(id)!;

it('tells a window of changed files in the session that it watches, and nobody else', async () => {
  const [one, two] = [await create(), await create()];
  const windows = [handlers.connect(), handlers.connect()];
  const heard = windows.map((window) => {
    const ids: unknown[] = [];
    window.on(C.FILES_CHANGED, (id) => ids.push(id));
    return ids;
  });
  await windows[0]!.invoke(C.WATCH_FILES, two.id);
  // A window watches one session at a time: this replaces the watch on the other one, which is why
  // this window hears nothing of that session below.
  await windows[0]!.invoke(C.WATCH_FILES, one.id);
  await windows[1]!.invoke(C.WATCH_FILES, two.id);
  writeFileSync(join(folderOf(one.id), 'session.jsonl.note'), '');
  writeFileSync(join(folderOf(one.id), '.hidden'), '');
  // Silence can't be waited for, so this gives a wrong notice time to arrive. Neither a name that
  // begins with session.jsonl nor a hidden one may cause any.
  await sleep(250);
  expect(heard).toEqual([[], []]);
  await handlers.call(C.SET_NOTES, one.id, 'Remember');
  await vi.waitFor(() => expect(heard).toEqual([[one.id], []]));
  await windows[0]!.invoke(C.UNWATCH_FILES);
  writeFileSync(join(folderOf(one.id), 'result.txt'), '');
  writeFileSync(join(folderOf(two.id), 'result.txt'), '');
  // The notice to the second window shows that changes have been reported by now; only then does
  // the silence of the first, which stopped watching, mean something.
  await vi.waitFor(() => expect(heard[1]).toEqual([two.id]));
  expect(heard[0]).toEqual([one.id]);
  expect(await handlers.call(C.GET_NOTES, one.id)).toBe('Remember');
});

it('gives a chat the labels whose rules fit a message of the user', async () => {
  const { manager } = handlers.engine;
  saveLabelConfig(manager.getWorkspaces()[0]!.rootPath, {
    version: 1,
    labels: [
      { id: 'bug', name: 'Bug', autoRules: [{ pattern: 'crash\\w*' }] },
      { id: 'issue', name: 'Issue', valueType: 'string', autoRules: [{ pattern: '(ABC-\\d+)' }] },
      { id: 'due', name: 'Due', valueType: 'date', autoRules: [{ pattern: 'by (\\w+)' }] },
      { id: 'slow', name: 'Slow', autoRules: [{ pattern: '^(a+)+$' }] },
    ],
  });
  const { id } = await create();
  await manager.setSessionLabels(id, ['mine']);
  // Goes straight to the engine, past the handler that applies the rules, so ABC-1 must leave no
  // label.
  await handlers.engine.ask(id, 'An automation mentions ABC-1');
  // The rule "slow" can't match sixty letters and an exclamation mark, but plain backtracking
  // would try some 2^59 ways to split them before giving up. The test ends in time only if such a
  // rule can't hold up the rest.
  await handlers.call(C.SEND_MESSAGE, id, `${'a'.repeat(60)}!`);
  // Two words fit "bug", which is still given once. ABC-2 becomes the value of "issue", ABC-3
  // doesn't count because it stands in code marks, and "Friday" gives no "due" label. The label
  // set by hand stays in front.
  await handlers.call(C.SEND_MESSAGE, id, 'ABC-2 crashes, a crash! Mend it by Friday, not `ABC-3`');
  const { labels } = manager.getSessions().find((session) => session.id === id)!;
  expect(labels).toEqual(['mine', 'bug', 'issue::ABC-2']);
});

it('lists the files of a session as a tree, and those of the workspace by what they are', async () => {
  const { id } = await create();
  const folder = folderOf(id);
  // With `recursive`, a folder that the new chat already has is no error.
  for (const name of ['attachments', 'plans', 'empty', 'meta', 'pi'])
    mkdirSync(join(folder, name), { recursive: true });
  // Nearly every name tries a rule of its own. The text a.pdf.md lies beside a.pdf and is left out
  // of the workspace's list, while notes.md has no file called "notes" beside it and stays.
  for (const name of [
    'attachments/a.pdf',
    'attachments/a_thumb.png',
    'attachments/a.pdf.md',
    'attachments/notes.md',
    'plans/p.md',
    'out.txt',
    '.secret',
    'meta/a.json',
    'pi/2026-12-28T01-54-12-412Z_01a2ba5a-f339-7382-8d24-81c4c06ff1db.jsonl',
  ]) {
    writeFileSync(join(folder, name), 'x');
  }
  // The target doesn't exist, so statOf returns undefined and the link appears in neither list.
  symlinkSync(join(folder, 'gone'), join(folder, 'link'));
  const tree = await handlers.call<SessionFile[]>(C.GET_FILES, id);
  // "empty" holds nothing and "pi" only a hidden conversation, so both drop out for lack of
  // children. "meta" is taken out at the top level, and folders come before out.txt.
  expect(tree.map(({ name }) => name)).toEqual(['attachments', 'plans', 'out.txt']);
  const files = await handlers.call<WorkspaceFile[]>(RPC_CHANNELS.file.LIST_WORKSPACE_FILES);
  const own = files
    .filter(({ sessionId }) => sessionId === id)
    .map(({ name, category, origin }) => [name, category, origin]);
  // A file directly in the session's folder has no category and gets "other"; below that, the
  // first folder on the way down names it.
  expect(own.toSorted()).toEqual([
    ['a.pdf', 'attachments', 'upload'],
    ['notes.md', 'attachments', 'upload'],
    ['out.txt', 'other', 'generated'],
    ['p.md', 'plans', 'generated'],
  ]);
  expect(files.find(({ name }) => name === 'p.md')).toMatchObject({ path: join(folder, 'plans', 'p.md'), size: 1 });
  // Unpacking a list that is already unpacked must give it back unchanged.
  expect(unpackFiles(files)).toEqual(files);
});

it('lists what was attached to chats on a canvas among the files of the workspace', async () => {
  const { workspaceId } = handlers.engine;
  const root = rootOf(workspaceId);
  const { id } = createCanvas(root, 'Plans');
  // The file lies one folder below "attachments" and still belongs to it, since a category, once
  // set, is handed down to every folder beneath.
  await uploadCanvasAsset(root, id, { filename: 'a.txt', relativePath: 'attachments/one/a.txt', text: 'x' });
  const files = await handlers.call<WorkspaceFile[]>(RPC_CHANNELS.file.LIST_WORKSPACE_FILES, workspaceId);
  expect(files.filter(({ sessionTitle }) => sessionTitle === 'Plans')).toMatchObject([
    { name: 'a.txt', origin: 'upload', category: 'attachments' },
  ]);
});

it('answers a message when it is accepted, and changes sessions only by commands it knows', async () => {
  const { id } = await create();
  const events: SessionEvent[] = [];
  const window = handlers.connect();
  await window.invoke(C.GET);
  window.on(C.EVENT, (event) => events.push(event as SessionEvent));
  const answer = await handlers.call<{ accepted: boolean; messageId: string }>(C.SEND_MESSAGE, id, 'Hello');
  // The answer comes before the turn is over, so the end has to be awaited before the state of the
  // session is checked.
  await vi.waitFor(() => expect(events.at(-1)?.type).toBe('complete'));
  const { messages } = await handlers.call<Session>(C.GET_MESSAGES, id);
  expect(answer).toEqual({ accepted: true, messageId: messages[0]!.id });
  // Three kinds of refusal: a known command with a value that doesn't exist, an unknown command,
  // and a known one with a field of the wrong type.
  await expect(handlers.call(C.COMMAND, id, { type: 'setThinkingLevel', level: 'wild' })).rejects.toThrow('Invalid');
  await expect(handlers.call(C.COMMAND, id, { type: 'explode' })).rejects.toThrow('Unknown session command: {"type"');
  await expect(handlers.call(C.COMMAND, id, { type: 'rename', name: 7 })).rejects.toThrow('Invalid session command');
  await handlers.call(C.COMMAND, id, { type: 'rename', name: 'Mine' });
  const sessions = await handlers.call<Session[]>(C.GET);
  expect(sessions.find((session) => session.id === id)).toMatchObject({ name: 'Mine', isProcessing: false });
});

it.each(Object.entries(SWITCHES))('"%s" changes a chat in its file, and tells every window', async (type, change) => {
  const { id } = await create();
  const { manager } = handlers.engine;
  // Sets the opposite first, so that the command has something to change. The window connects only
  // afterwards and therefore counts the command's event alone.
  await manager.setSessionField(id, change.field, !change.value);
  const window = handlers.connect();
  await window.invoke(C.GET);
  const told = vi.fn();
  window.on(C.EVENT, told);
  await handlers.call(C.COMMAND, id, { type });
  const stored = loadSession(manager.getWorkspaces()[0]!.rootPath, id)!;
  expect(stored).toMatchObject({ [change.field]: change.value });
  // Only archiving leaves a time behind; its counterpart has to clear it, and the other switches
  // must not set one.
  expect(stored.archivedAt !== undefined).toBe(type === 'archive');
  await vi.waitFor(() => expect(told).toHaveBeenCalledOnce());
});

it('refuses to change a session that it does not know, and lets a late look at it pass', async () => {
  for (const command of [{ type: 'rename', name: 'Mine' }, { type: 'flag' }, { type: 'setLabels', labels: [] }]) {
    await expect(handlers.call(C.COMMAND, 'gone', command)).rejects.toThrow('Session not found: gone');
  }
  // Marking as read must resolve even though the session is gone, unlike the commands above.
  await handlers.call(C.COMMAND, 'gone', { type: 'markRead' });
});

it('keeps no label that is deleted while a window sets it, until one of that name is made again', async () => {
  const { id } = await create();
  const { workspaceId } = handlers.engine;
  const setLabels = async () => {
    await handlers.call(C.COMMAND, id, { type: 'setLabels', labels: ['bug', 'brief::3'] });
    return (await handlers.call<Session>(C.GET_MESSAGES, id)).labels;
  };
  await handlers.call('labels:create', workspaceId, { name: 'Brief' });
  // Both start together, so the label may be deleted before or while it is set. The read that
  // follows must lack it either way.
  const [, labels] = await Promise.all([handlers.call('labels:delete', workspaceId, 'brief'), setLabels()]);
  expect(labels).toEqual(['bug']);
  await handlers.call('labels:create', workspaceId, { name: 'Brief' });
  expect(await setLabels()).toEqual(['bug', 'brief::3']);
});

it('repeats an open question to a window that comes later, and takes the answers of both', async () => {
  const { id } = await create();
  await handlers.call(C.SEND_MESSAGE, id, 'Ask');
  const window = handlers.connect();
  const asked: unknown[] = [];
  window.on(C.EVENT, (event) => {
    const { type, request } = event as SessionEventOf<'permission_request'>;
    if (type === 'permission_request') asked.push(request.requestId);
  });
  // The agent may not have asked yet, so the read is repeated. Each read while the question is
  // open can bring it again, hence no exact number.
  await vi.waitFor(async () => {
    await window.invoke(C.GET_MESSAGES, id);
    expect(asked.length).toBeGreaterThan(0);
  });
  const answer = () => window.invoke(C.RESPOND_TO_PERMISSION, id, 'r1', true, false);
  // The second answer finds the question already settled, or about to be, and must still count as
  // taken.
  expect(await Promise.all([answer(), answer()])).toEqual([true, true]);
  const heard = asked.length;
  await vi.waitFor(async () => expect((await handlers.call<Session>(C.GET_MESSAGES, id)).isProcessing).toBe(false));
  // With the turn over, another read must not bring the question back.
  await window.invoke(C.GET_MESSAGES, id);
  expect(asked).toHaveLength(heard);
});

it('gets the agent ready when somebody is about to write, not when a session is only read', async () => {
  const { manager, agents, workspaceId } = handlers.engine;
  const isReady = (count: number) =>
    vi.waitFor(() => {
      expect(agents).toHaveLength(count);
      expect(agents.at(-1)!.calls).toContain('startProcess');
    });
  // Earlier tests left agents behind, so only the increase counts.
  const before = agents.length;
  await create();
  await isReady(before + 1);
  // Made by the manager and not through the handler, so that saving a draft is the step expected
  // to bring the second agent.
  const { id } = await manager.createSession(workspaceId);
  await handlers.call(C.GET_MESSAGES, id);
  await handlers.call(RPC_CHANNELS.drafts.SET, id, { text: 'How' });
  await isReady(before + 2);
});

it('stops no answer to a message that was not known yet when somebody pressed Stop', async () => {
  const { id } = await create();
  const send = (text: string) => handlers.call<SendMessageResult>(C.SEND_MESSAGE, id, text);
  const read = () => handlers.call<Session>(C.GET_MESSAGES, id);
  const first = await send('First');
  // The first turn has to be over, so that its message id is out of date once the second one runs.
  await vi.waitFor(async () => expect((await read()).isProcessing).toBe(false));
  const second = await send('Wait');
  const isStopped = async ({ messageId }: SendMessageResult) => {
    // Names the message that the window knew of when Stop was pressed.
    await handlers.call(C.CANCEL, id, false, messageId);
    return (await read()).messages.at(-1)?.content === 'Response interrupted';
  };
  // The elements are evaluated in order: the outdated stop is tried while the second turn hangs,
  // and only then the one that fits.
  expect([await isStopped(first), await isStopped(second)]).toEqual([false, true]);
});

it('lets neither a message nor a stop overtake a message that summons a colleague', async () => {
  const { workspaceId } = handlers.engine;
  const colleague = await handlers.call<{ id: string }>(RPC_CHANNELS.colleagues.CREATE, workspaceId, {
    name: 'Ada',
    role: 'Reviewer',
  });
  await handlers.call(RPC_CHANNELS.colleagues.UPDATE, workspaceId, colleague.id, { model: 'her-model' });
  const [ordered, stopped] = [await create(), await create()];
  const window = handlers.connect();
  const events: SessionEvent[] = [];
  window.on(C.EVENT, (event) => events.push(event as SessionEvent));
  await window.invoke(C.GET);
  const summons = '[colleague:Ada] First';
  // All four calls start without waiting for each other. In each chat the summons comes first but
  // has to wait for the colleague's setup, which gives the call behind it the chance to overtake.
  await Promise.all([
    handlers.call(C.SEND_MESSAGE, ordered.id, summons),
    handlers.call(C.SEND_MESSAGE, ordered.id, 'Second'),
    handlers.call(C.SEND_MESSAGE, stopped.id, summons),
    handlers.call(C.CANCEL, stopped.id),
  ]);
  expect((await handlers.call<Session>(C.GET_MESSAGES, ordered.id)).messages[0]?.content).toBe(summons);
  // A stop that ran before the summons would have found no turn to interrupt, and this event would
  // not come.
  await expect
    .poll(() => events, { timeout: 10_000 })
    .toContainEqual(expect.objectContaining({ type: 'interrupted', sessionId: stopped.id }));
});

// Each row gives the end of the title, whether the chat may be deleted, and what is done to it
// first. The file a.csv is written without making its folder, so a new chat must already have
// "data".
it.each<[string, boolean, (id: string) => unknown]>([
  ['in which nothing happened', true, () => {}],
  [
    'that is still being saved',
    true,
    (id) => ['session.jsonl.tmp', '.session.lock'].map((name) => writeFileSync(join(folderOf(id), name), '')),
  ],
  ['with a file of the user in its folder', false, (id) => writeFileSync(join(folderOf(id), 'data', 'a.csv'), '1')],
  ['with notes', false, (id) => handlers.call(C.SET_NOTES, id, 'Remember')],
  ['with a message', false, (id) => handlers.engine.ask(id, 'Hello')],
  ['that is paired with a phone', false, (id) => paired.push(id)],
  ['with a hidden file', false, (id) => writeFileSync(join(folderOf(id), '.env'), 'KEY=1')],
  ['with a draft', false, (id) => handlers.call(RPC_CHANNELS.drafts.SET, id, { text: 'Dear' })],
  ['with a name', false, (id) => handlers.call(C.COMMAND, id, { type: 'rename', name: 'Taxes' })],
  ['with a mode of its own', false, (id) => handlers.call(C.COMMAND, id, { type: 'setPermissionMode', mode: 'ask' })],
  ['in a project', false, (id) => handlers.call(C.COMMAND, id, { type: 'setProjectId', projectId: 'proj_1' })],
  ['that was flagged for a moment', true, (id) => flagForAMoment(id)],
  [
    'that another window shows',
    false,
    (id) =>
      handlers.connect().invoke(C.COMMAND, id, { type: 'setActiveViewing', workspaceId: handlers.engine.workspaceId }),
  ],
])('a chat %s goes unasked: %s', async (_kind, isDeleted, use) => {
  const { id } = await begin();
  await use(id);
  // The last argument asks to delete the chat only if it is unused, and the answer says whether
  // that happened.
  expect(await handlers.call(C.DELETE, id, true)).toBe(isDeleted);
  expect(handlers.engine.manager.getSessionPath(id) === null).toBe(isDeleted);
  // Without that argument the chat goes in any case and nothing is answered. This also clears away
  // the rows that were kept, and must pass for a chat that is already gone.
  expect(await handlers.call(C.DELETE, id)).toBeUndefined();
});

it('a start deletes the unused chats of earlier runs that no window has brought back', async () => {
  const [left, shown, used, made] = [await begin(), await begin(), await begin(), await create()];
  await handlers.engine.ask(used.id, 'Hello');
  // The restart turns the four chats into those of an earlier run.
  await handlers.close();
  handlers = await startHandlers();
  const { manager } = handlers.engine;
  const isShown = (id: string) => id === shown.id;
  const windowManager = { isShown } as HandlerWindowManager;
  // No chat was made before time 0, so even the unused one has to survive this call.
  await deleteUnusedChats({ sessionManager: manager, windowManager }, 0);
  expect(manager.getSessionPath(left.id)).not.toBeNull();
  await deleteUnusedChats({ sessionManager: manager, windowManager }, Date.now());
  // With the present as the limit only the first goes: the second is shown in a window, the third
  // has a message, and the fourth was not created as one that may go unused.
  const stays = [left, shown, used, made].map(({ id }) => manager.getSessionPath(id) !== null);
  expect(stays).toEqual([false, true, true, true]);
});
