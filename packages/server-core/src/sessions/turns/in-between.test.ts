/*
 * Drives a session engine with scripted agents and checks which messages, notices and notes are
 * left when a turn is cut off, queued behind, steered into or begun again. A test starts an engine
 * with a script, sends messages, waits for an event that marks the moment of interest, and then
 * closes, crashes or cancels. What follows is read from the session's file or from a second engine
 * started on the same data. The module-level engine is shared by the helpers and replaced at each
 * restart, so a session has to be begun before the other helpers are used, and agents must be
 * taken from the current engine.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StoredAttachment, StoredMessage } from '@velto/core/index';
import type { AgentEvent } from '@velto/shared/agent/backend/types';
import { addLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { readSessionFile, writeSessionJsonl } from '@velto/shared/sessions/format/jsonl';
import { ensureAttachmentsDir, getSessionFilePath } from '@velto/shared/sessions/paths';
import { createSource } from '@velto/shared/sources/create';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { sampleMessages } from '@velto/test-kit/sample-chat';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { quote } from '@velto/shared/i18n/say';
import { stopSessions } from '../../bootstrap/stop-sessions.ts';
import { askSession } from '../../runs/ask-session.ts';
import { startEngine, type Script, type TestEngine } from '../engine-fixture.ts';

/**
 * Scripts yield this as an error to make a turn begin anew with a new agent, so the tests that use
 * it depend on the engine taking the text for a refused sign-in.
 */
const EXPIRED = quote<string>('401 token expired').words;

/**
 * Reassigned by the restart helpers. A copy kept in a test would point at a closed engine
 * afterwards, which is why the helpers read this variable when they are called.
 */
let engine: TestEngine;
// Vitest runs a function returned from this hook as a teardown, so void drops the result.
beforeEach(() => void freshConfigFolder());
afterEach(() => engine.close());

/**
 * Gives a fixed answer per message, 'two' becoming 'Re: two', so a list of texts shows which
 * messages got a turn of their own and how often.
 */
const echo: Script = ({ message }) => [{ type: 'text_complete', text: `Re: ${message}` }, { type: 'complete' }];
/**
 * Some tests call this and drop the result: after a restart they open the chat this way before
 * they wait for its queued messages to be answered.
 */
const messages = async (id: string) => (await engine.manager.getSession(id))!.messages;
const texts = async (id: string) => (await messages(id)).map(({ content }) => content);

/**
 * Has to run before sessionFile, crash or restart, since those need an engine that is already
 * there.
 */
async function begin(script: Script): Promise<string> {
  engine = await startEngine(script);
  return (await engine.manager.createSession(engine.workspaceId)).id;
}

/**
 * Unlike a crash, this keeps whatever closing the engine still writes. The new engine echoes, so a
 * message answered after the restart shows up as 'Re: …'.
 */
async function restart(): Promise<void> {
  await engine.close();
  engine = await startEngine(echo);
}

/**
 * The inbox hands a message into a running turn only where the connection resolves to 'steer';
 * otherwise it queues it. Call this before sending the message that should be steered.
 */
function steerByDefault(authType = 'api_key'): void {
  const connection = { slug: 'steering', name: 'Steering', providerType: 'anthropic', authType };
  addLlmConnection({ ...connection, midStreamBehavior: 'steer', createdAt: 0 } as never);
}

/**
 * Asks the current engine for the workspace, so callers that close the engine work out the path
 * first.
 */
const sessionFile = (id: string) => getSessionFilePath(engine.manager.getWorkspaces()[0]!.rootPath, id);

/** Starts anew with the file as it is at this very moment. */
async function crash(id: string, script: Script = echo): Promise<void> {
  // The bytes are taken before the close and put back after it, so anything the engine writes
  // while closing is undone. Without the second write this would be an ordinary restart.
  const file = sessionFile(id);
  const left = readFileSync(file);
  await engine.close();
  writeFileSync(file, left);
  engine = await startEngine(script);
}

/**
 * The file is captured right after stopSessions settles, so a test sees just what that call had
 * stored by then.
 */
async function quit(id: string): Promise<void> {
  await stopSessions(engine.manager, { dispose: async () => {} } as never);
  // What is still to be written now is lost with the process.
  await crash(id);
}

/** Starts anew with these messages in the session's file. */
async function startWith(id: string, stored: StoredMessage[], script: Script): Promise<void> {
  // The header is read after the close, so it is the last one the engine stored, and no late write
  // of the old engine can replace the messages put in here.
  const file = sessionFile(id);
  await engine.close();
  await writeSessionJsonl(file, { ...readSessionFile(file)!.session, messages: stored });
  engine = await startEngine(script);
}

/** A turn that is in mid-answer, with a second message handed into it. */
async function beginSteered(): Promise<string> {
  const id = await begin(async function* ({ agent, stopped }) {
    // These two stubs stand for a backend that accepts a message but has not read it. redirect
    // remembers the text and returns true for any non-empty one, and takeSteering gives it back as
    // unread.
    let unread: string | undefined;
    agent.redirect = (text) => Boolean((unread = text));
    agent.takeSteering = () => unread;
    yield { type: 'text_delta', text: 'Half' };
    // Holds the turn open, so that the second message meets a running one.
    await stopped;
  });
  steerByDefault();
  // Not awaited, because this settles with the end of the turn, which the script delays until it
  // is stopped.
  void engine.ask(id, 'one');
  // The inbox refuses to steer into a turn without output. Sent before this event, 'two' could
  // land in the queue instead.
  await engine.heard('text_delta', id);
  await engine.ask(id, 'two');
  return id;
}

it.each(['quit', 'closed workspace'])('tells of a cut answer and answers an unread message after a %s', async (end) => {
  const id = await beginSteered();
  // The other case goes straight to restart, whose own close then plays the part of the quit.
  if (end !== 'quit') await engine.manager.engine.lifecycle.closeWorkspace(engine.workspaceId);
  await restart();
  // The notice belongs to 'Half' and so stands before 'two', although 'two' was sent before the
  // answer was cut.
  const whole = ['one', 'Half', 'Response interrupted', 'two', 'Re: two'];
  await messages(id);
  await vi.waitFor(async () => expect(await texts(id)).toEqual(whole));
  await engine.heard('complete', id);
  // A second restart must change nothing: no further notice, and no second answer to 'two'.
  await restart();
  expect(await texts(id)).toEqual(whole);
});

// Runs with an empty chat and a long one, since a long chat is not written whole for its last
// message.
it.each([0, 400])('has an answer on the disk before anybody hears of it, after %i messages', async (length) => {
  const id = await begin(echo);
  await startWith(id, sampleMessages(length, 1e12), async function* ({ stopped }) {
    yield { type: 'text_delta', text: 'An ' };
    yield { type: 'text_complete', text: 'An answer' };
    // Staying silent here means that no end of the turn can cause the write; the answer has to be
    // on the disk by the time its event is heard.
    await stopped;
  });
  void engine.ask(id, 'one');
  await engine.heard('text_complete', id);
  await crash(id);
  // Drops the messages put in beforehand. No 'Response interrupted' follows, because the answer
  // itself was complete.
  expect((await texts(id)).slice(length)).toEqual(['one', 'An answer']);
});

it.each(['with a word', 'silently'])(
  'tells the agent once what was cut off %s before any answer, which it may never have heard',
  async (manner) => {
    const told: unknown[] = [];
    const id = await begin(async function* (asked) {
      // Records the context of each turn, which is where a note to the agent arrives.
      told.push(asked.context);
      if (asked.message === 'one') await asked.stopped;
      else yield* echo(asked);
    });
    void engine.ask(id, 'one');
    // The script must have been entered before the cancel, or the first context would be missing
    // from the list.
    await vi.waitFor(() => expect(told).toHaveLength(1));
    await engine.manager.cancelProcessing(id, manner === 'silently');
    await engine.heard('complete', id);
    await engine.ask(id, 'Go on');
    await engine.ask(id, 'And now?');
    // One entry per turn: nothing for 'one', the unanswered message quoted for 'Go on', and
    // nothing again for 'And now?', as the agent has been told by then.
    expect(told).toEqual([undefined, expect.stringContaining('<earlier_message>\none\n</earlier_message>'), undefined]);
  },
);

it('says in the list that an answer was cut off, and tells the agent that nobody refused what it had asked', async () => {
  onTestFinished(() => void vi.useRealTimers());
  // Fakes Date alone, so real timers keep running. Starting a minute ahead gives what is stored
  // now a later time than what is added once the clock is real again.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  const id = await begin(async function* ({ stopped }) {
    yield { type: 'tool_start', toolName: 'Bash', toolUseId: 't1', input: {} };
    await stopped;
  });
  void engine.ask(id, 'one');
  await engine.heard('tool_start', id);
  // Puts the started tool call into the file, as the crash below keeps just what is there at that
  // moment.
  await engine.manager.flushSession(id);
  const told: unknown[] = [];
  const script: Script = (asked) => {
    told.push(asked.context);
    return echo(asked);
  };
  // The clock is set back.
  vi.useRealTimers();
  await crash(id, script);
  // The chat must count as unread even though the notice added after the crash has an earlier time
  // than the messages before it.
  expect(engine.manager.getSessions()).toMatchObject([{ id, hasUnread: true }]);
  await engine.manager.markAllSessionsRead(engine.workspaceId);
  // A second crash after reading must not make the chat unread again, while the note for the agent
  // still has to be delivered afterwards.
  await crash(id, script);
  expect(engine.manager.getSessions()).toMatchObject([{ id, hasUnread: false }]);
  await engine.ask(id, 'Go on');
  await engine.ask(id, 'And now?');
  expect(told).toEqual([expect.stringContaining('they had not answered'), undefined]);
});

it('keeps the part of an answer that was shown over a crash, also when the agent had fallen silent', async () => {
  const id = await begin(async function* ({ stopped }) {
    yield { type: 'text_delta', text: 'Half' };
    yield { type: 'text_delta', text: ' of it' };
    await stopped;
  });
  void engine.ask(id, 'one');
  // No event follows the last piece, so this passes only if the engine stores the partial text by
  // itself. The longer timeout leaves it time to do so.
  await vi.waitFor(() => expect(readFileSync(sessionFile(id), 'utf8')).toContain('Half of it'), { timeout: 10_000 });
  await crash(id);
  expect(await texts(id)).toEqual(['one', 'Half of it', 'Response interrupted']);
});

it('keeps what a waiting message hands to the agent over a restart', async () => {
  const id = await begin(async function* ({ stopped }) {
    yield { type: 'text_delta', text: 'Half' };
    await stopped;
  });
  void engine.ask(id, 'one');
  await engine.heard('text_delta', id);
  const folder = ensureAttachmentsDir(engine.manager.getWorkspaces()[0]!.rootPath, id);
  const picture = { id: 'p', type: 'image', name: 'a.png', storedPath: join(folder, 'p_a.png') } as StoredAttachment;
  writeFileSync(picture.storedPath, 'pixels');
  // Sent while the first turn runs. A message with stored attachments or a context is not steered,
  // so it waits in the queue together with both.
  await engine.manager.sendMessage(id, 'two', null, [picture], { context: 'On a canvas' });
  await engine.close();
  // Puts the message, its context and the decoded picture into the answer, so one text shows
  // whether each of them came through the restart.
  engine = await startEngine(({ message, context, attachments = [] }) => [
    { type: 'text_complete', text: `${message}: ${context}, ${atob(attachments[0]?.base64 ?? '')}` },
    { type: 'complete' },
  ]);
  await messages(id);
  await engine.heard('complete', id);
  expect((await messages(id)).slice(-2)).toMatchObject([{ content: 'two' }, { content: 'two: On a canvas, pixels' }]);
  // Once the message has had its turn, the data stored for its wait must be gone from it.
  expect((await messages(id)).filter((message) => 'queuedWith' in message)).toEqual([]);
});

it('has a question on the disk before anybody hears of it, so that its answer finds it after a crash', async () => {
  const id = await begin(async function* ({ agent, stopped }) {
    agent.onQuestionAsked?.({ sessionId: id, requestId: 'q', question: 'Which one?' } as never);
    await stopped;
    yield { type: 'complete' };
  });
  void engine.ask(id, 'one');
  await engine.heard('question_request', id);
  // Read as soon as the event is heard, with nothing flushed in between, so the write has to come
  // before the event.
  expect(readFileSync(sessionFile(id), 'utf8')).toContain('Which one?');
});

it('no longer has a message as waiting on the disk when its agent gets it, or a crash would carry it out twice', async () => {
  const waiting: boolean[] = [];
  const note: Script = (asked) => {
    // Looks at the file from inside the agent's turn. The id is assigned further down, which works
    // because the script first runs when a message is sent.
    waiting.push(readFileSync(sessionFile(id), 'utf8').includes('"isQueued":true'));
    return echo(asked);
  };
  const id = await begin(note);
  // Both are sent in the same tick: the first opens a turn and the second is queued behind it.
  await Promise.all([engine.ask(id, 'one'), engine.ask(id, 'two')]);
  await engine.heard('complete', id);
  // Entry 0 is left unchecked, since 'two' may rightly be stored as waiting while the first turn
  // begins.
  expect(waiting[1]).toBe(false);

  // A long chat is not written whole for its last message, and this one has another line in the file already.
  const three = { id: 'three', type: 'user', content: 'three', isQueued: true } as const;
  // The message is waiting in the file before the engine starts, so its turn adds the third entry,
  // index 2.
  await startWith(id, [...sampleMessages(400, 1e12), three], note);
  await messages(id);
  await engine.heard('complete', id);
  expect(waiting[2]).toBe(false);
});

it.each(['crash', 'end of its process'])('tells of background work that a %s has cut off', async (end) => {
  // The turn completes while the task is still open, so what gets cut off later is background work
  // and not an answer.
  const id = await begin(() => [
    { type: 'tool_start', toolName: 'Task', toolUseId: 't1', input: {} },
    { type: 'task_backgrounded', toolUseId: 't1', taskId: 'task' },
    { type: 'text_complete', text: 'I will report' },
    { type: 'complete' },
  ]);
  await engine.ask(id, 'Go');
  const [agent] = engine.agents;
  agent!.onBackgroundEvent!({
    type: 'subagent_step',
    step: { type: 'tool_start', toolName: 'Read', toolUseId: 't2', input: {}, parentToolUseId: 't1' },
  });
  // Stores the sub-agent's step before the file is captured for the crash case.
  await engine.manager.flushSession(id);
  if (end === 'crash') await crash(id);
  else agent!.onBackgroundEvent!({ type: 'background_query_ended', reason: 'consumer-exit' });
  // Matches the beginning only; whatever text may follow the phrase is left open.
  expect((await texts(id)).at(-1)).toMatch(/^Background work was cut off/);
});

it.each([
  ['goes on with an accepted plan after a crash in the middle of its compaction', '/compact', crash],
  ['does so after a quit', '/compact', quit],
  ['leaves it when the user had gone on to something else', 'Never mind', crash],
])('%s', async (_name, message, end) => {
  const id = await begin(async function* ({ agent }) {
    // The promise body runs at once, so dispose is replaced before the first piece is yielded. The
    // turn then lasts until the agent is disposed of, which keeps the compaction unfinished up to
    // the end.
    const ended = new Promise<void>((resolve) => (agent.dispose = resolve));
    yield { type: 'text_delta', text: 'Half' };
    await ended;
  });
  await engine.manager.setPendingPlanExecution(id, '/plans/a.md', 'be quick');
  void engine.ask(id, message);
  await engine.heard('text_delta', id);
  await end(id);
  // True means that the plan was still pending and could be dispatched. After 'Never mind' there
  // must be none left.
  expect(await engine.manager.markPendingPlanExecutionDispatched(id)).toBe(message === '/compact');
});

it('keeps an accepted plan whose compaction had to wait, and comes after the restart', async () => {
  const id = await beginSteered();
  await engine.manager.setPendingPlanExecution(id, '/plans/a.md', 'be quick');
  // A command is never steered, because the model would read it as words. It joins the queue, and
  // the plan has to wait with it.
  await engine.ask(id, '/compact');
  await crash(id);
  await messages(id);
  expect(engine.manager.getPendingPlanExecution(id)).toMatchObject({ awaitingCompaction: true });
});

it('forgets an accepted plan whose compaction was stopped before its turn, also after a crash', async () => {
  const id = await begin(async function* ({ stopped }) {
    yield { type: 'text_delta', text: 'Half' };
    await stopped;
  });
  void engine.ask(id, 'one');
  await engine.heard('text_delta', id);
  await engine.manager.setPendingPlanExecution(id, '/plans/a.md', 'be quick');
  await engine.ask(id, '/compact');
  // Not awaited, so that the crash follows the 'interrupted' event directly and the file shows
  // what was stored by then.
  void engine.manager.cancelProcessing(id);
  // The withdrawn command is not offered back to the user, unlike an ordinary waiting message.
  expect((await engine.heard('interrupted', id)).queuedMessages).toEqual([]);
  await crash(id);
  expect(await texts(id)).not.toContain('/compact');
  expect(engine.manager.getPendingPlanExecution(id)).toBeNull();
});

it('tells of a cut answer also where the agent had gone on by itself', async () => {
  const id = await begin(echo);
  await engine.ask(id, 'one');
  const agent = engine.agents[0]!;
  // The inbox opens a turn for an agent that goes on by itself only if this returns true and the
  // session is idle.
  agent.hasUnpromptedTurn = () => true;
  agent.followUnpromptedTurn = async function* () {
    yield { type: 'text_delta', text: 'Half' };
    // Never settles, so the turn is still open when the crash comes.
    await new Promise(() => {});
  };
  agent.onBackgroundEvent!({ type: 'unprompted_turn' });
  await engine.heard('turn_started', id);
  await crash(id);
  // Skips 'one' and its answer. The crash follows the start of the turn, so 'Half' is not
  // expected, but the notice of the interruption is.
  expect((await texts(id)).slice(2)).toEqual(['Continuing after background work', 'Response interrupted']);
});

it('tells once that an agent goes on, also when its first try is cut off before a word', async () => {
  const id = await begin(echo);
  await engine.ask(id, 'one');
  const agent = engine.agents[0]!;
  // The first try yields nothing and the second yields the text. The inbox reuses a notice that is
  // still the last message, so two turns leave one notice.
  const tries = [[], [{ type: 'text_complete', text: 'Both are back' }]] as AgentEvent[][];
  agent.hasUnpromptedTurn = () => tries.length > 0;
  agent.followUnpromptedTurn = async function* () {
    yield* tries.shift()!;
  };
  agent.onBackgroundEvent!({ type: 'unprompted_turn' });
  await vi.waitFor(async () =>
    expect((await texts(id)).slice(2)).toEqual(['Continuing after background work', 'Both are back']),
  );
});

it.each([
  ['on a canvas', { hidden: true }],
  ['in a step of a task', { taskSlug: 'survey', taskNodeId: 'ask' }],
])('ends what an agent goes on with by itself after its answer was handed on: %s', async (_where, options) => {
  engine = await startEngine(echo);
  const { id } = await engine.manager.createSession(engine.workspaceId, options);
  await engine.ask(id, 'one');
  const agent = engine.agents[0]!;
  const forceAbort = vi.spyOn(agent, 'forceAbort');
  agent.hasUnpromptedTurn = () => true;
  agent.onBackgroundEvent!({ type: 'unprompted_turn' });
  // Checked without waiting: the inbox reaches forceAbort before its first await, and it returns
  // before a turn or a notice is made.
  expect(forceAbort).toHaveBeenCalledOnce();
  expect(await texts(id)).toEqual(['one', 'Re: one']);
});

it("has an agent wait for its helpers in a task's own chat only when the run asks for a verdict", async () => {
  const mustWait: unknown[] = [];
  engine = await startEngine(function* ({ message, agent }) {
    // Asked during the turn, because the answer depends on who started it: false for the two
    // messages of the user, true for the run between them.
    mustWait.push(agent.config?.isAnswerHandedOn?.());
    yield { type: 'text_complete', text: message };
  });
  const { id } = await engine.manager.createSession(engine.workspaceId, { taskSlug: 'survey' });
  await engine.ask(id, 'Hello');
  expect(await askSession(engine.manager, id, 'PASS', { isAttended: true })).toBe('PASS');
  await engine.ask(id, 'Thanks');
  expect(mustWait).toEqual([false, true, false]);
});

it('waits with a plan that an agent has made by itself after a command of the user', async () => {
  const id = await begin(echo);
  // Sent one after the other, so the command is the last message of the user when the agent goes
  // on by itself.
  for (const message of ['Plan it in the background', '/compact']) await engine.ask(id, message);
  const plan = join(homedir(), 'plan.md');
  writeFileSync(plan, '# Plan');
  const agent = engine.agents[0]!;
  let isDue = true;
  agent.hasUnpromptedTurn = () => isDue;
  agent.followUnpromptedTurn = async function* () {
    // Cleared at once, or the agent would seem to have another turn due after this one.
    isDue = false;
    await agent.onPlanSubmitted?.(plan);
    yield { type: 'complete' };
  };
  agent.onBackgroundEvent!({ type: 'unprompted_turn' });
  await engine.heard('plan_submitted', id);
  // The event comes while the turn is still running, so the waiting state is polled for.
  await vi.waitFor(() => expect(engine.manager.isAwaitingPlan(id)).toBe(true));
});

it.each([
  ['gives a message its own turn that names a source which the running one lacks', 'mcp', 'Посмотри трекер', 0],
  [
    'hands a message into the running turn that names a folder, which needs no tools of its own',
    'local',
    'Read its source',
    1,
  ],
] as const)('%s', async (_what, type, message, handedIn) => {
  const id = await beginSteered();
  const redirect = vi.fn(() => true);
  engine.agents[0]!.redirect = redirect;
  // Marks 'two' as read. A turn takes no further message while one it was handed is still unread,
  // so without this redirect would not be called in either case.
  engine.agents[0]!.onBackgroundEvent!({ type: 'steering_taken' });
  const { rootPath } = engine.manager.getWorkspaces()[0]!;
  const details = { mcp: { url: 'http://127.0.0.1:1', authType: 'none' }, local: { path: rootPath } } as const;
  const { slug } = await createSource(rootPath, { name: 'Трекер', provider: 'own', type, ...details });
  await engine.manager.setSessionSources(id, [slug]);
  await engine.ask(id, message);
  // With the mcp source the inbox finds that the source comes too late for the running turn and
  // queues the message, giving 0 calls; with the folder it hands the message over, giving 1.
  expect(redirect).toHaveBeenCalledTimes(handedIn);
});

it('has taken a waiting message off the disk before it is back in the composer', async () => {
  const id = await beginSteered();
  expect(readFileSync(sessionFile(id), 'utf8')).toContain('"two"');
  void engine.manager.cancelProcessing(id);
  expect(await engine.heard('interrupted', id)).toMatchObject({ queuedMessages: ['two'] });
  // Checked on hearing the event: a message both in the composer and in the file could be sent
  // twice after a crash.
  expect(readFileSync(sessionFile(id), 'utf8')).not.toContain('"two"');
});

it.each(['this', 'another'])('answers what waits in a chat that ran in %s process before a crash', async (where) => {
  const id = await begin(async function* ({ stopped }) {
    yield { type: 'text_delta', text: 'Half' };
    await stopped;
  });
  void engine.ask(id, 'one');
  await engine.heard('text_delta', id);
  await engine.ask(id, 'two');
  await engine.manager.flushAllSessions();
  const file = sessionFile(id);
  const left = readFileSync(file, 'utf8');
  await engine.close();
  // Restores the captured file as crash does, but in the second case first changes the process
  // that the running turn is recorded under.
  writeFileSync(file, where === 'this' ? left : left.replace(/"turnRunsIn":"\w+"/, '"turnRunsIn":"ws_other"'));
  engine = await startEngine(echo);
  const isOurs = where === 'this';
  await messages(id);
  if (isOurs) await engine.heard('complete', id);
  // A turn recorded under another process is left alone: no notice is added and 'two' is not
  // answered.
  expect(await texts(id)).toEqual(['one', 'Half', ...(isOurs ? ['Response interrupted', 'two', 'Re: two'] : ['two'])]);
});

/** One that ends while the session rests, and one that goes on. */
async function leaveShells(): Promise<string> {
  // Both shells are still open when this returns. A test that wants 'done' to have ended sends its
  // task_completed itself.
  const shells = ['done', 'server'].map((shellId) => ({
    type: 'shell_backgrounded' as const,
    toolUseId: shellId,
    shellId,
    command: 'npm start',
  }));
  const id = await begin(() => [...shells, { type: 'text_complete', text: 'It runs' }, { type: 'complete' }]);
  await engine.ask(id, 'one');
  return id;
}

it('tells once of the shells that a crash has ended', async () => {
  const id = await leaveShells();
  await crash(id);
  // Two shells were cut off, yet one notice covers them.
  expect(await texts(id)).toEqual(['one', 'It runs', 'Background work was cut off']);
  await engine.ask(id, 'two');
  await crash(id);
  // Skips the first three texts. The second crash must not report the same shells again.
  expect((await texts(id)).slice(3)).toEqual(['two', 'Re: two']);
});

it('tells of the shells that end with the process of their agent', async () => {
  const id = await leaveShells();
  const [agent] = engine.agents;
  agent!.onBackgroundEvent!({ type: 'task_completed', taskId: 'done', status: 'completed' });
  agent!.onBackgroundEvent!({ type: 'background_query_ended', reason: 'restart' });
  // 'done' had its own end and must not be reported again, so just 'server' is closed as orphaned.
  const ends = engine.events(id).filter(({ type }) => type === 'task_completed');
  expect(ends).toMatchObject([
    { taskId: 'done', status: 'completed' },
    { taskId: 'server', status: 'orphaned' },
  ]);
  // Nothing is left that a second end could cut off.
  agent!.onBackgroundEvent!({ type: 'background_query_ended', reason: 'restart' });
  expect(await texts(id)).toEqual(['one', 'It runs', 'Background work was cut off']);
});

it.each([
  ['api_key', 'The service refused the credentials. Velto tries once more.'],
  ['oauth', 'Token expired, refreshing session…'],
])('answers a message that comes while a turn begins anew with fresh credentials: %s', async (authType, notice) => {
  const id = await begin(async function* (asked) {
    // Accepts whatever is handed over but never answers it, so 'two' would get no reply if it were
    // steered into the failed turn.
    asked.agent.redirect = () => true;
    // A refused sign-in disposes of the agent, so a second one in the list means that the turn has
    // begun anew.
    if (engine.agents.length > 1) return yield* echo(asked);
    yield { type: 'text_complete', text: 'Let me see', isIntermediate: true };
    yield { type: 'error', message: EXPIRED };
  });
  steerByDefault(authType);
  void engine.ask(id, 'one');
  // The notice marks the gap between the failed try and the next, which is when 'two' has to
  // arrive.
  expect((await engine.heard('info', id)).message).toBe(notice);
  await engine.ask(id, 'two');
  await vi.waitFor(async () => expect(await texts(id)).toEqual(['one', 'Let me see', 'Re: one', 'two', 'Re: two']));
});

/**
 * Shared by the start and the result, so that both belong to the same call.
 */
const CALL = { toolUseId: 't1', toolName: 'Bash' };
it.each<[string, AgentEvent[], boolean]>([
  ['a sign-in that ended in mid-work', [{ type: 'error', message: EXPIRED }], true],
  ['a source that came', [{ type: 'source_activated', sourceSlug: 'mail', originalMessage: 'Send it' }], true],
  ['a sign-in that had ended before', [{ type: 'error', message: EXPIRED }], false],
])('tells an agent that begins a message anew what is done already: %s', async (_name, end, hasActed) => {
  const told: unknown[] = [];
  const id = await begin(function* ({ context }) {
    // push returns the new length: 1 on the first try, which goes on to fail, and 2 on the next,
    // which answers 'Sent'.
    if (told.push(context) > 1) return yield* [{ type: 'text_complete', text: 'Sent' }, { type: 'complete' }];
    if (hasActed)
      yield* [
        { type: 'tool_start', input: {}, ...CALL },
        { type: 'tool_result', result: 'ok', ...CALL },
      ];
    yield* end;
  } as Script);
  await engine.ask(id, 'Send it');
  await vi.waitFor(async () => expect((await texts(id)).at(-1)).toBe('Sent'));
  // The warning is given only where a tool had run; without any work done there is nothing to
  // avoid repeating.
  expect(told).toEqual([undefined, hasActed ? expect.stringContaining('do not do it again') : undefined]);
  // Below its own work, it would also overrule what the user has written meanwhile.
  expect((await texts(id))[0]).toBe('Send it');
});

it('does not send again what the agent had read', async () => {
  const id = await beginSteered();
  // takeSteering would still return 'two' here, so it is this event that has to settle that the
  // message was read.
  engine.agents[0]!.onBackgroundEvent!({ type: 'steering_taken' });
  await restart();
  expect((await messages(id)).filter(({ isQueued }) => isQueued)).toEqual([]);
});

it('puts what the agent has read after the work that it waited for', async () => {
  const id = await beginSteered();
  const agent = engine.agents[0]!;
  agent.onBackgroundEvent!({ type: 'info', message: quote<string>('Still at it').words });
  agent.onBackgroundEvent!({ type: 'steering_taken' });
  await engine.manager.cancelProcessing(id);
  // 'two' was sent before 'Still at it' but read after it, and its place follows the reading.
  expect(await texts(id)).toEqual(['one', 'Half', 'Still at it', 'two', 'Response interrupted']);
});

it("has stored it as read when the host's quit is through, also where only the agent's end tells so", async () => {
  const id = await beginSteered();
  // Nothing is left unread and no event has said so, so the engine can learn that 'two' was read
  // only when the agent ends.
  engine.agents[0]!.takeSteering = () => undefined;
  await stopSessions(engine.manager, { dispose: async () => {} } as never);
  // The file itself: the process would end here, whatever still waits to be written.
  const stored = readFileSync(sessionFile(id), 'utf8');
  expect(stored).toContain('"two"');
  expect(stored).not.toContain('"isQueued":true');
});

it('tells of a stop once, also after a restart', async () => {
  const id = await beginSteered();
  await engine.manager.cancelProcessing(id);
  await restart();
  // 'two' was never read, so the cancel takes it out of the chat, and the restart adds no second
  // notice.
  expect(await texts(id)).toEqual(['one', 'Half', 'Response interrupted']);
});

it('leaves a cut answer in its place when the messages that waited are taken back', async () => {
  // Holds back the answer to 'two' until 'three' is waiting, so that the answer begins after a
  // message that is then removed.
  const gate = Promise.withResolvers<void>();
  const id = await begin(async function* ({ message, stopped }) {
    if (message !== 'two') return yield* echo({ message } as never);
    await gate.promise;
    yield { type: 'text_delta', text: 'Half' };
    await stopped;
  });
  await engine.ask(id, 'one');
  void engine.ask(id, 'two');
  await engine.ask(id, 'three');
  gate.resolve();
  await engine.heard('text_delta', id);
  await engine.manager.cancelProcessing(id);
  expect(await texts(id)).toEqual(['one', 'Re: one', 'two', 'Half', 'Response interrupted']);
});

it("keeps a sub-agent's text apart from the answer that is arriving", async () => {
  const id = await begin(() => [
    { type: 'text_delta', text: 'My ' },
    { type: 'text_complete', text: 'Aside', parentToolUseId: 't1' },
    { type: 'text_delta', text: 'answer' },
  ]);
  await engine.ask(id, 'Go');
  // The answer is pieced together from its two parts and stands where it began, before the aside
  // that arrived between them.
  expect(await texts(id)).toEqual(['Go', 'My answer', 'Aside']);
  expect(engine.manager.getSessionFinalText(id)).toBe('My answer');
});

it("goes on asking for a sub-agent's call when the turn that started it has ended", async () => {
  const id = await begin(function* ({ agent }) {
    yield { type: 'tool_start', toolName: 'Task', toolUseId: 't1', input: {} };
    yield { type: 'task_backgrounded', toolUseId: 't1', taskId: 'task' };
    yield { type: 'tool_start', toolName: 'Bash', toolUseId: 't2', input: {}, parentToolUseId: 't1' };
    agent.onPermissionRequest?.({
      requestId: 'r1',
      toolUseId: 't2',
      toolName: 'Bash',
      command: 'make',
      description: '',
    });
  });
  await engine.ask(id, 'Go');
  // The request was raised during the turn, yet it is sent out after 'complete', since the task
  // that made the call is still running.
  expect(engine.events(id).slice(-2)).toMatchObject([{ type: 'complete' }, { type: 'permission_request' }]);
  engine.agents[0]!.onBackgroundEvent!({ type: 'task_completed', taskId: 'task', status: 'stopped' });
  // The end of the task withdraws the request, as nobody is left to use the permission.
  expect(engine.manager.getOpenPermissionRequests(id)).toEqual([]);
});

it('cancels a question when the agent goes on with a message that had waited', async () => {
  const gate = Promise.withResolvers<void>();
  const id = await begin(async function* (asked) {
    if (asked.message !== 'ask') return yield* echo(asked);
    await gate.promise;
    await asked.agent.onQuestionAsked?.({ sessionId: id, requestId: 'q', question: 'Red?' } as never);
  });
  const sent = [engine.manager.sendMessage(id, 'ask'), engine.manager.sendMessage(id, 'meanwhile')];
  // Settles once the message is queued. Opening the gate after that makes sure the question comes
  // later than the message.
  await sent[1];
  gate.resolve();
  await sent[0];
  await vi.waitFor(async () => expect(await texts(id)).toContain('Re: meanwhile'));
  // Messages without a question status add nothing to the list, so this also shows that there was
  // exactly one question.
  expect((await messages(id)).flatMap(({ questionStatus }) => questionStatus ?? [])).toEqual(['cancelled']);
  expect(engine.manager.isAwaitingAnswer(id)).toBe(false);
});

it('cancels a question that was passed over, and gives its late answer to no other', async () => {
  const id = await begin(async function* (asked) {
    const { message, agent } = asked;
    // Messages that begin with 'q' make the agent ask, with the message itself as the request id;
    // others are echoed.
    if (!message.startsWith('q')) return yield* echo(asked);
    await agent.onQuestionAsked?.({ sessionId: id, requestId: message, question: 'Red?' } as never);
  });
  const states = async () => (await messages(id)).flatMap(({ questionStatus }) => questionStatus ?? []);
  await engine.ask(id, 'q1');
  await engine.ask(id, 'Never mind');
  expect(engine.manager.isAwaitingAnswer(id)).toBe(false);
  expect(await engine.heard('question_answered', id)).toMatchObject({ requestId: 'q1', cancelled: true });
  await engine.ask(id, 'q2');
  await engine.manager.answerQuestion(id, 'late', false, 'q1');
  // The late answer names 'q1', which is already cancelled, so 'q2' has to stay pending and not
  // take it.
  expect(await states()).toEqual(['cancelled', 'pending']);
  await engine.manager.answerQuestion(id, 'yes', false, 'q2');
  expect(await states()).toEqual(['cancelled', 'answered']);
});
