/*
 * Checks what a conversation still holds after restarts, deletions, changes by others and files
 * that cannot be read. There is no common start: each test sets `engine` itself, either with a
 * script for the agent or through `storeSession`, which writes a session file and restarts so that
 * the engine has to read it. Results are compared both through the manager and by loading the
 * file, because either could be right without the other.
 */
import { appendFileSync, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AgentEvent } from '@velto/shared/agent/backend/types';
import { getSessionDraft, setSessionDraft } from '@velto/shared/config/drafts';
import { getSessionFilePath, getSessionPath } from '@velto/shared/sessions/paths';
import { createSession, loadSession, saveSession, updateSessionMetadata } from '@velto/shared/sessions/storage';
import type { StoredMessage } from '@velto/shared/sessions/types';
import { createStatus } from '@velto/shared/statuses/operations';
import { STATUS_CONFIG_FILE } from '@velto/shared/statuses/store';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { startEngine, type Asked, type Script, type TestEngine } from '../engine-fixture.ts';

let engine: TestEngine;

// `void` keeps the hook from returning a value, as Vitest would call a returned function as
// clean-up.
beforeEach(() => void freshConfigFolder());
afterEach(() => engine.close());

/**
 * Each answer repeats its message, so a conversation shows which turn answered what: "two" gets
 * "You said two".
 */
const echo: Script = ({ message }): AgentEvent[] => [
  { type: 'text_complete', text: `You said ${message}` },
  { type: 'complete' },
];
/**
 * A function, because the engine does not exist until a test starts it and is replaced by a
 * restart.
 */
const root = () => engine.manager.getWorkspaces()[0]!.rootPath;
/**
 * The id doubles as the text, which lets tests name messages by what they say. The timestamp of 1
 * lies far below any `lastUsedAt` taken from the clock, so `noticeOfCutOff` does not see them as
 * appended after the header.
 */
const asked = (id: string, more: Partial<StoredMessage> = {}): StoredMessage => ({
  id,
  type: 'user',
  content: id,
  timestamp: 1,
  ...more,
});

/** Closes the engine and starts one that knows only what is on disk. */
async function restart(script = echo): Promise<void> {
  await engine.close();
  engine = await startEngine(script);
}

/**
 * Puts a session on disk with exactly these messages; `fields` override what a new session has.
 */
async function storeSession(messages: StoredMessage[], fields = {}): Promise<string> {
  engine = await startEngine(echo);
  // Made through the storage and not the manager, so that the first engine is not the one to
  // create it.
  const { id } = await createSession(root());
  await saveSession({ ...loadSession(root(), id)!, ...fields, messages });
  await restart();
  return id;
}

const conversation = async (id: string) =>
  (await engine.manager.getSession(id))!.messages.map(({ role, content }) => `${role}: ${content}`);

/** One that is read while others are served. */
const LONG = 'x'.repeat(2 ** 21);

it.each([
  ['short', ''],
  ['long', LONG],
])('goes on with waiting messages once, however many open a %s session at the same time', async (_length, text) => {
  const waiting = ['two', 'three'].map((id) => asked(id, { isQueued: true }));
  const id = await storeSession([asked('zero', { content: text }), asked('one'), ...waiting]);
  const { manager } = engine;
  // Four calls open the session at once. Each could set off the waiting messages, yet each message
  // must be answered a single time, and "four" has to line up behind those that waited before it.
  await Promise.all([
    manager.flagSession(id),
    manager.getSession(id),
    manager.getSession(id),
    manager.sendMessage(id, 'four'),
  ]);
  await engine.heard('complete', id);
  const rest = ['two', 'three', 'four'].flatMap((text) => [`user: ${text}`, `assistant: You said ${text}`]);
  // The first message is left out, as it may be two million characters long. "one" has no answer
  // because it was stored as already sent.
  expect((await conversation(id)).slice(1)).toEqual(['user: one', ...rest]);
  expect(loadSession(root(), id)).toMatchObject({ isFlagged: true });
});

it('stops a message to a long session that is still being read', async () => {
  const id = await storeSession([asked('one', { content: LONG })]);
  // Not awaited, so that the cancellation arrives while the file is still being read and no turn
  // has begun.
  const sent = engine.manager.sendMessage(id, 'two');
  await engine.manager.cancelProcessing(id);
  await sent;
  expect(engine.events(id)).toContainEqual(expect.objectContaining({ type: 'interrupted' }));
});

it('keeps what another computer adds to an open session in a shared folder', async () => {
  const id = await storeSession([asked('one')]);
  const { manager } = engine;
  await manager.sendMessage(id, 'two');
  await manager.flushAllSessions();
  const file = getSessionFilePath(root(), id);
  // Adds a line and leaves the header alone, as another computer that shares the folder might.
  const addElsewhere = (text: string) => appendFileSync(file, `${JSON.stringify(asked(text))}\n`);
  addElsewhere('three');
  await manager.flagSession(id);
  // "three" came before a change of a field and "four" comes before a message, so both ways of
  // saving have to take in foreign lines instead of writing over them.
  addElsewhere('four');
  await manager.sendMessage(id, 'five');
  await manager.flushAllSessions();
  const all = ['one', 'two', 'You said two', 'three', 'four', 'five', 'You said five'];
  expect(loadSession(root(), id)!.messages.map(({ content }) => content)).toEqual(all);
});

it('never brings a deleted session back', async () => {
  // Holds the turn between its two texts, so that the deletion falls in the middle of it.
  const more = Promise.withResolvers<void>();
  engine = await startEngine(async function* () {
    yield { type: 'text_complete', text: 'one', isIntermediate: true };
    await more.promise;
    yield { type: 'text_complete', text: 'two' };
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  const ends: string[] = [];
  engine.manager.onSessionComplete(({ reason }) => ends.push(reason));
  const turn = engine.ask(id, 'Go');
  await engine.heard('text_complete', id);
  await engine.ask(id, 'And then?');
  await engine.manager.deleteSession(id);
  // Lets the agent speak once more after the deletion; this late text must not create the file
  // again.
  more.resolve();
  await turn;
  // A run that waits for the answer has to hear that none will come.
  expect(ends).toEqual(['interrupted']);
  expect(await engine.heard('complete', id)).toMatchObject({ isDeleted: true });
  // Forces out any save that is still pending before the folder is looked for.
  await engine.manager.flushAllSessions();
  expect(existsSync(getSessionPath(root(), id))).toBe(false);
  await expect(engine.ask(id, 'Are you there?')).rejects.toThrow('not found');
});

it('finds sessions whose first line is very long', async () => {
  // Comes to 20,000 characters, 4,000 times the five of "word ". A reader that took only a short
  // piece from the start of the file would not get the whole first line.
  const summary = 'word '.repeat(4_000);
  const id = await storeSession([asked('one')], { transferredSessionSummary: summary });
  expect(engine.manager.getSessions().map((session) => session.id)).toEqual([id]);
});

it('keeps an accepted plan and an open question over a command and a restart', async () => {
  engine = await startEngine(async function* ({ message, agent, stopped }) {
    // The command ends at once, whereas the other turn asks its question and waits to be stopped.
    if (message === '/cost') return yield { type: 'complete' };
    agent.onQuestionAsked?.({ type: 'question', sessionId: 'x', requestId: 'q1', question: 'Red?' } as never);
    await stopped;
    yield { type: 'complete' };
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  await engine.ask(id, 'Ask me');
  await engine.ask(id, '/cost');
  await engine.manager.setPendingPlanExecution(id, '/plans/a.md', 'a draft');
  // From here the plan no longer awaits compaction, so `planAfterRestart` hands it on as it is.
  await engine.manager.markCompactionComplete(id);
  // One more save after the plan was stored, which must not drop it.
  await engine.manager.setSessionLabels(id, ['later']);
  await restart();
  const awaitsUser = () => engine.manager.getSessions().map((session) => session.awaitsUser);
  expect(awaitsUser()).toEqual([true]);
  expect(engine.manager.getPendingPlanExecution(id)).toMatchObject({ planPath: '/plans/a.md' });
  // Looking up the plan must leave the open question as it was.
  expect(awaitsUser()).toEqual([true]);
  await engine.manager.answerQuestion(id, 'yes');
  expect(awaitsUser()).toEqual([undefined]);
  await engine.heard('complete', id);
  // The restart put the echo script in place, so this answer shows the wording in which the agent
  // receives the user's reply.
  expect((await conversation(id)).at(-1)).toBe('assistant: You said The user answered your question with: yes');
});

it('gives a plan to one caller after its compaction, and forgets one whose compaction came to nothing', async () => {
  engine = await startEngine(async function* () {
    yield { type: 'complete' };
  });
  const { manager } = engine;
  const { id } = await manager.createSession(engine.workspaceId);
  await manager.setPendingPlanExecution(id, '/plans/a.md', 'be quick');
  // Refused, because the plan still waits for its compaction.
  expect(await manager.markPendingPlanExecutionDispatched(id)).toBe(false);
  await setSessionDraft(id, { text: 'typed since' });
  // The script only completes and never reports a compaction, so the plan is given up. Its draft
  // text is added below what was typed in the meantime, after a blank line.
  await engine.ask(id, '/compact');
  expect(manager.getPendingPlanExecution(id)).toBeNull();
  // Whichever window accepted it may have gone.
  expect(getSessionDraft(id)?.text).toBe('typed since\n\nbe quick');

  await manager.setPendingPlanExecution(id, '/plans/a.md', '');
  await manager.markCompactionComplete(id);
  // Both ask before either has its answer. Only one may get true, or the plan would be carried out
  // twice.
  const callers = [1, 2].map(() => manager.markPendingPlanExecutionDispatched(id));
  expect(await Promise.all(callers)).toEqual([true, false]);
});

it('keeps the part of an answer that was seen, and shows nothing at work that ended with the application', async () => {
  const end = Promise.withResolvers<void>();
  // Leaves three things unfinished: a task in the background, a tool without a result and half a
  // sentence.
  engine = await startEngine(async function* () {
    yield { type: 'tool_start', toolName: 'Agent', toolUseId: 't1', input: {} };
    yield { type: 'task_backgrounded', toolUseId: 't1', taskId: 'task' };
    yield { type: 'tool_start', toolName: 'Bash', toolUseId: 't2', input: {} };
    yield { type: 'text_delta', text: 'It is' };
    await end.promise;
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  const turn = engine.ask(id, 'Go');
  await engine.heard('text_delta', id);
  await engine.ask(id, 'And then?');
  // The script still waits for `end` at this point, so the turn is cut off by the close and not by
  // its own completion.
  await restart();
  const { messages } = (await engine.manager.getSession(id))!;
  // Tools are shown by their status, all else by its text. The tool whose task went to the
  // background counts as completed, the one without a result as an error.
  expect(messages.map(({ role, content, toolStatus }) => [role, toolStatus ?? content])).toEqual([
    ['user', 'Go'],
    ['tool', 'completed'],
    ['tool', 'error'],
    ['assistant', 'It is'],
    ['user', 'And then?'],
    ['info', 'Response interrupted'],
  ]);
  // "And then?" was still waiting when the first engine closed; the new one sends it and gets an
  // answer.
  await engine.heard('text_complete', id);
  // Releases the script of the first engine, so that its turn can settle before the test ends.
  end.resolve();
  await turn;
});

it('takes over what others change in the file, and keeps it', async () => {
  engine = await startEngine(echo);
  const { id } = await engine.manager.createSession(engine.workspaceId);
  await engine.ask(id, 'Hello');
  // Writes through the storage, past the manager, which has to notice the change in the file.
  await updateSessionMetadata(root(), id, { name: 'From outside' });
  // Without this wait the next message could be sent before the new name was taken over.
  await engine.heard('name_changed', id);
  await engine.ask(id, 'Hello again');
  await engine.manager.flushAllSessions();
  expect(loadSession(root(), id)).toMatchObject({ name: 'From outside' });
});

it('does not take a conversation that is away for an empty one', async () => {
  const id = await storeSession([asked('one')]);
  const folder = getSessionPath(root(), id);
  renameSync(folder, `${folder}-away`);
  await expect(engine.manager.getSession(id)).rejects.toThrow('cannot be read');
  // The message is refused too. Accepting it would start an empty conversation in place of the one
  // that is away.
  await expect(engine.ask(id, 'two')).rejects.toThrow('cannot be read');
  renameSync(`${folder}-away`, folder);
  await engine.manager.flagSession(id);
  await engine.ask(id, 'two');
  // "two" appears once, so the refused attempt left nothing behind that was sent later.
  expect(await conversation(id)).toEqual(['user: one', 'user: two', 'assistant: You said two']);
});

it.each(['\0\0\0\0', ''])(
  'lists a session of which nothing is left to read, and says where its file is: %j',
  async (left) => {
    const id = await storeSession([asked('one')]);
    const file = getSessionFilePath(root(), id);
    writeFileSync(file, left);
    await restart();
    // With no message to read, the id serves as the preview.
    expect(engine.manager.getSessions(engine.workspaceId)).toMatchObject([{ id, preview: id }]);
    await expect(engine.manager.getSession(id)).rejects.toThrow(file);
    await expect(engine.ask(id, 'two')).rejects.toThrow(file);
    // The refused message must not write over what is left of the file.
    expect(readFileSync(file, 'utf8')).toBe(left);
  },
);

it.each([
  ['while', false],
  ['after', true],
])(
  'keeps the status of a chat that goes on %s the file of statuses had a slip at the start',
  async (_when, isMended) => {
    const id = await storeSession([asked('one')], { sessionStatus: 'blocked' });
    createStatus(root(), { label: 'Blocked', category: 'open' });
    const file = join(root(), STATUS_CONFIG_FILE);
    const content = readFileSync(file, 'utf8');
    // Cuts off the last five characters, so that the file ends too early while the engine starts.
    writeFileSync(file, content.slice(0, -5));
    await restart();
    // In the second case the file is whole again before the chat goes on; in the first it stays
    // cut. Neither may cost the chat its status.
    if (isMended) writeFileSync(file, content);
    await engine.ask(id, 'two');
    await engine.manager.flushAllSessions();
    expect(loadSession(root(), id)).toMatchObject({ sessionStatus: 'blocked' });
  },
);

it('goes on with a session whose file is readable again as what it was', async () => {
  const fields = { name: 'Mine', labels: ['bug'], permissionMode: 'safe', sdkSessionId: 'sdk', model: 'm' } as const;
  const id = await storeSession([asked('one')], fields);
  const file = getSessionFilePath(root(), id);
  const content = readFileSync(file);
  // Emptied before the restart, so that the new engine starts without knowing any of these fields.
  writeFileSync(file, '');
  await restart();
  writeFileSync(file, content);
  await engine.ask(id, 'two');
  // Windows first hear the recovered values, before any event of the turn itself.
  expect(engine.events(id).slice(0, 2)).toMatchObject([
    { type: 'session_metadata_changed', changes: { name: 'Mine', preview: 'one' } },
    { type: 'permission_mode_changed', permissionMode: 'safe' },
  ]);
  await restart();
  // The turn has saved the session by now, so defaults from the unreadable start would show here
  // if they had replaced the stored fields.
  expect(loadSession(root(), id)).toMatchObject(fields);
});

it('leaves the other sessions working when a folder cannot be written, and saves what it could not later', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  engine = await startEngine(echo);
  const [broken, fine] = await Promise.all([
    engine.manager.createSession(engine.workspaceId),
    engine.manager.createSession(engine.workspaceId),
  ]);
  const folder = getSessionPath(root(), broken!.id);
  rmSync(folder, { recursive: true });
  // With a file where the folder was, every save of this session fails until the file is removed.
  writeFileSync(folder, 'no folder');
  // The rejection is caught at once, since the other session is awaited first and it would
  // otherwise count as unhandled.
  const failing = engine.ask(broken!.id, 'Hello').catch(() => {});
  await engine.ask(fine!.id, 'Hello');
  await failing;
  expect(await conversation(fine!.id)).toHaveLength(2);
  expect(existsSync(join(getSessionPath(root(), fine!.id), 'session.jsonl'))).toBe(true);
  expect((await engine.heard('info', broken!.id)).message).toContain('could not be saved');
  await expect(engine.manager.flagSession(broken!.id)).rejects.toThrow('could not be saved');
  // False as long as one session could not be saved, even though the other one was.
  expect(await engine.manager.engine.history.saveAll()).toBe(false);
  rmSync(folder);
  expect(await engine.manager.engine.history.saveAll()).toBe(true);
  await engine.heard('saved_again', broken!.id);
  await restart();
  // Read after a restart, so the question and its answer, which had been held in memory, did reach
  // the disk.
  expect(await conversation(broken!.id)).toHaveLength(2);
});

it('puts no session back later that could not be written when the engine had ended', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  engine = await startEngine(echo);
  const { id } = await engine.manager.createSession(engine.workspaceId);
  const folder = getSessionPath(root(), id);
  rmSync(folder, { recursive: true });
  writeFileSync(folder, 'no folder');
  await engine.close();
  // Faked only after the close, which may need real timers. Nothing but timeouts is replaced, so
  // file access goes on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await expect(engine.manager.flagSession(id)).rejects.toThrow('could not be saved');
  rmSync(folder);
  // A minute passes at once, in which a retry left over from the failed save would fire and create
  // the folder.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(existsSync(folder)).toBe(false);
});

it('tells an agent that lost its conversation what was said before, without the message that it is sent', async () => {
  const recovered: unknown[] = [];
  engine = await startEngine(({ message, agent }) => {
    // Read as each run starts, which is the moment an agent would need the earlier messages.
    recovered.push(agent.config!.getRecoveryMessages!().map(({ type, content }) => `${type}: ${content}`));
    return echo({ message } as Asked);
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  // Not awaited, so that "two" is sent while "one" is still being answered.
  const first = engine.ask(id, 'one');
  await Promise.all([engine.ask(id, 'two'), first]);
  await engine.heard('complete', id);
  // The first run has nothing before it. The second gets the finished exchange but not "two",
  // which it receives as its message and would otherwise see twice.
  expect(recovered).toEqual([[], ['user: one', 'assistant: You said one']]);
});
