/*
 * Runs whole turns through a real session manager, with a script in place of the model: it gets
 * the message and gives back the agent events of one turn. The helper begin starts the shared
 * engine and creates a session; messages then go in through ask or sendMessage, and the tests
 * compare the conversation, the emitted events or what is on disk. Scripts that wait for a promise
 * hold a turn open, so that a test can act in the middle of it. The starts and stops counters
 * follow the processing state, and equal counts mean that each start was matched by a stop.
 */
import { mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentEvent } from '@velto/shared/agent/backend/types';
import { getSessionDraft, setSessionDraft } from '@velto/shared/config/drafts';
import {
  addLlmConnection,
  deleteLlmConnection,
  setDefaultLlmConnection,
} from '@velto/shared/config/llm/llm-connection-store';
import type { SessionEvent } from '@velto/shared/protocol/sessions';
import { compacted, MEMORY_CLEARED } from '@velto/shared/agent/backend/memory-notices';
import { loadSession } from '@velto/shared/sessions/storage';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { quote } from '@velto/shared/i18n/say';
import { claimAutoRetryPending } from './turn-retries.ts';
import { startEngine, type Asked, type Script, type TestEngine } from '../engine-fixture.ts';
import { setSessionRuntimeHooks } from '../runtime-hooks.ts';
import type { ManagedSession } from '../types.ts';

/**
 * Assigned by begin, so a test has to call that before it touches the engine; afterEach closes
 * whatever stands here.
 */
let engine: TestEngine;
let starts = 0;
let stops = 0;

beforeEach(() => {
  freshConfigFolder();
  starts = 0;
  stops = 0;
  // The hooks fire only when isProcessing really changes, so setting the same state twice counts
  // once.
  setSessionRuntimeHooks({ onSessionStarted: () => starts++, onSessionStopped: () => stops++ });
});
afterEach(async () => {
  setSessionRuntimeHooks({});
  await engine.close();
});

/**
 * A whole answer: the final text and the end of the turn. It is an array, so a script can return
 * it as it is or yield it piece by piece after other events. The engine's own say, which makes
 * notices, is a different function.
 */
const say = (text: string): AgentEvent[] => [{ type: 'text_complete', text }, { type: 'complete' }];
const echo: Script = ({ message }) => say(`You said ${message}`);

async function begin(script: Script): Promise<string> {
  engine = await startEngine(script);
  return (await engine.manager.createSession(engine.workspaceId)).id;
}

const types = (events: SessionEvent[]) => events.map((event) => event.type);
/**
 * Shows role and text only. A tool's status or a message's purpose has to be checked on the
 * message itself.
 */
async function conversation(id: string): Promise<string[]> {
  const session = await engine.manager.getSession(id);
  return session!.messages.map(({ role, content }) => `${role}: ${content}`);
}
/**
 * Reads the session from disk and not from the manager's memory, so it sees nothing that has yet
 * to be saved.
 */
const stored = (id: string) => loadSession(engine.manager.getWorkspaces()[0]!.rootPath, id)!;

it('acknowledges a message once, when it is on disk and before the agent exists', async () => {
  const id = await begin(echo);
  const acknowledged: string[] = [];
  await engine.manager.sendMessage(id, 'Hello', null, null, null, (messageId) => {
    // No agent yet means that the acknowledgement does not wait for one to start.
    expect(engine.agents).toHaveLength(0);
    expect(stored(id).messages.map((message) => message.id)).toEqual([messageId]);
    acknowledged.push(messageId);
  });
  // Checked outside the callback as well: if it were never called, the expectations in it would
  // not run and could not fail.
  expect(acknowledged).toHaveLength(1);
  expect(await conversation(id)).toEqual(['user: Hello', 'assistant: You said Hello']);
});

it('leaves the bytes of a picture out of the conversation', async () => {
  const id = await begin(echo);
  const picture = {
    id: 'p',
    type: 'image',
    name: 'p.png',
    mimeType: 'image/png',
    size: 1,
    storedPath: '/p.png',
  } as const;
  await engine.manager.sendMessage(id, 'Look', null, [{ ...picture, resizedBase64: 'large' }]);
  // toEqual fails on an extra key that has a value, so the resizedBase64 sent along would show up
  // here.
  expect(stored(id).messages[0]!.attachments).toEqual([picture]);
});

it('answers waiting messages one after another, each after its own question, with one end', async () => {
  const id = await begin(echo);
  // Not awaited, so that the next two messages arrive while this one is still being worked on.
  const first = engine.ask(id, 'one');
  await Promise.all([engine.ask(id, 'two'), engine.ask(id, 'three'), first]);
  await engine.heard('complete', id);
  expect(await conversation(id)).toEqual(
    ['one', 'two', 'three'].flatMap((text) => [`user: ${text}`, `assistant: You said ${text}`]),
  );
  // A turn that ends with messages still in the queue raises turnOver instead of emitting
  // complete; only the last one, with an empty queue, announces the end.
  expect(types(engine.events(id)).filter((type) => type === 'complete')).toHaveLength(1);
  // The processing state still drops between the turns, hence three starts for a single complete.
  expect([starts, stops]).toEqual([3, 3]);
});

it('ends a turn whose agent fails, and goes on with the next message', async () => {
  const id = await begin(function* ({ message }) {
    // The first two messages fail and the third does not, which shows that a failure leaves the
    // queue running.
    if (message !== 'three') throw new Error('No such model');
    yield* say(`You said ${message}`);
  });
  const first = engine.ask(id, 'one');
  await Promise.all([engine.ask(id, 'two'), engine.ask(id, 'three'), first]);
  await engine.heard('complete', id);
  // The first message reports the bare reason. The second had waited in the queue, so its failure
  // is reported as a replay that did not work.
  expect(await conversation(id)).toEqual([
    'user: one',
    'error: No such model',
    'user: two',
    expect.stringMatching(/^error: Queued message could not be sent/),
    'user: three',
    'assistant: You said three',
  ]);
  expect((await engine.manager.getSession(id))!.isProcessing).toBe(false);
  expect([starts, stops]).toEqual([3, 3]);
});

it('tells who opens the chat later why the model keeps it waiting', async () => {
  const answer = Promise.withResolvers<void>();
  // The script stops between the status and the answer, which gives the test time to open the
  // session while the model is still being retried.
  const id = await begin(async function* () {
    yield { type: 'status', message: quote<string>('Trying again').words, isRetry: true };
    await answer.promise;
    yield* say('Back');
  });
  const status = async () => (await engine.manager.getSession(id))!.currentStatus?.message;
  const asked = engine.ask(id, 'Hello');
  await engine.heard('status', id);
  expect(await status()).toBe('Trying again');
  answer.resolve();
  await asked;
  // The status belongs to the running turn, and closing the records of the turn clears it.
  expect(await status()).toBeUndefined();
});

it('lets the next turn live on when the stream of the one before ends late', async () => {
  const late = Promise.withResolvers<void>();
  const id = await begin(async function* ({ message, agent }) {
    if (message !== 'Ask me') return yield* say('Thank you');
    // The question hands the turn over: from here on the user can answer although this stream has
    // not ended.
    await agent.onQuestionAsked?.({ type: 'question', sessionId: id, requestId: 'q1', question: 'Red?' } as never);
    // Keeps the old stream open until the answer has started a turn of its own.
    await late.promise;
    yield { type: 'text_complete', text: 'Too late' };
    yield { type: 'complete' };
  });
  const first = engine.ask(id, 'Ask me');
  await engine.heard('question_request', id);
  expect(engine.manager.isAwaitingAnswer(id)).toBe(true);
  await engine.manager.answerQuestion(id, 'yes');
  // The answer's turn counts as processing at once, even while it waits for the old stream to wind
  // down.
  expect((await engine.manager.getSession(id))!.isProcessing).toBe(true);
  late.resolve();
  // The first run finds that session.turn is no longer its own and returns without ending
  // anything; otherwise it would stop the turn of the answer.
  await first;
  await engine.heard('text_complete', id);
  await vi.waitFor(async () => expect((await engine.manager.getSession(id))!.isProcessing).toBe(false));
  // The first two messages belong to the question's turn. What matters is that 'Too late' appears
  // nowhere after them.
  expect((await conversation(id)).slice(2)).toEqual([
    'user: The user answered your question with: yes',
    'assistant: Thank you',
  ]);
  // The same words typed by the user are an ordinary message: the purpose comes from how a message
  // was sent, not from its text.
  await engine.ask(id, 'The user answered your question with: yes');
  const own = (await engine.manager.getSession(id))!.messages.filter(({ role }) => role === 'user');
  expect(own.map(({ purpose }) => purpose)).toEqual(['message', 'answer', 'message']);
  expect([starts, stops]).toEqual([3, 3]);
});

/**
 * An agent in the middle of a tool call when the stop comes. What it yields afterwards, a refused
 * call and more text, has to be dropped: the engine has already closed that call itself.
 */
const talkUntilStopped = async function* ({ stopped }: Asked): AsyncGenerator<AgentEvent> {
  yield { type: 'text_delta', text: 'I was ' };
  yield { type: 'tool_start', toolName: 'Bash', toolUseId: 't1', input: {} };
  await stopped;
  yield { type: 'tool_result', toolUseId: 't1', result: 'The user rejected this', isError: true };
  yield { type: 'text_delta', text: 'never heard' };
};

it('leaves waiting messages in the draft when a chat platform stops, where no window may hear of it', async () => {
  const id = await begin(talkUntilStopped);
  await setSessionDraft(id, { text: 'Half a thought' });
  const turn = engine.ask(id, 'Talk');
  await engine.heard('tool_start', id);
  // This returns while the turn is still running, because the message only goes into the queue.
  await engine.ask(id, 'And then?');
  await engine.manager.cancelProcessing(id, false, { isFromChat: true });
  await turn;
  expect(await engine.heard('interrupted', id)).toMatchObject({ queuedMessages: ['And then?'], areInDraft: true });
  // The waiting message is added below the text that was already in the draft, with a blank line
  // between them, and replaces nothing.
  expect(getSessionDraft(id)).toEqual({ text: 'Half a thought\n\nAnd then?' });
});

it('gives waiting messages back when the user stops, and keeps what was said', async () => {
  const id = await begin(talkUntilStopped);
  const turn = engine.ask(id, 'Talk');
  await engine.heard('tool_start', id);
  await engine.ask(id, 'And then?');
  await engine.manager.askForRun(id, 'The flow has ended');
  await engine.manager.cancelProcessing(id);
  await turn;
  const interrupted = await engine.heard('interrupted', id);
  // Only the user's own message comes back. The one from askForRun was not typed by them, so it
  // stays in the conversation below.
  expect(interrupted.queuedMessages).toEqual(['And then?']);
  expect(await conversation(id)).toEqual([
    'user: Talk',
    'assistant: I was ',
    'tool: Running Bash...',
    'user: The flow has ended',
    'info: Response interrupted',
  ]);
  expect(engine.agents[0]!.calls).toContain('forceAbort user_stop');
  // Saving may lag behind the conversation in memory, so it is forced before the file is read.
  await engine.manager.flushAllSessions();
  // The result is the engine's own word and not 'The user rejected this', which the agent reported
  // after the stop.
  expect(stored(id).messages.find(({ type }) => type === 'tool')).toMatchObject({
    toolStatus: 'error',
    toolResult: 'Interrupted',
  });
});

it('runs a turn once more with a new agent when its credentials were refused', async () => {
  let attempts = 0;
  const refusal: AgentEvent = {
    type: 'typed_error',
    error: { code: 'expired_oauth_token', title: 'Signed out', message: 'Sign in', canRetry: false, actions: [] },
  } as never;
  const id = await begin(function* ({ message }) {
    // Attempts 1 and 2 belong to 'Hello', refused and then answered. Attempt 3 is 'Again', refused
    // for good. Attempts 4 and 5 are 'The next day', refused and then answered.
    if (++attempts === 2 || attempts === 5) yield* say(`You said ${message}`);
    else yield refusal;
  });
  await engine.ask(id, 'Hello');
  await engine.heard('complete', id);
  expect(await conversation(id)).toEqual(['user: Hello', 'assistant: You said Hello']);
  // The second run needs a new agent, as the old one would go on with the credentials that were
  // refused.
  expect(engine.agents).toHaveLength(2);
  expect(engine.agents[0]!.calls).toContain('dispose');

  // A key that stays wrong would otherwise run for ever.
  await engine.ask(id, 'Again');
  // The last retry was moments ago, well within the five minutes of SHORTEST_SIGN_IN_MS, so this
  // refusal is shown as an error.
  expect((await conversation(id)).at(-1)).toBe('error: Signed out: Sign in');
  // Two messages but three runs: 'Hello' ran twice and 'Again' once.
  expect([starts, stops]).toEqual([3, 3]);

  // Eight hours are far beyond the five minutes, so one more retry is allowed. Only Date is faked;
  // timers keep running, and the engine and waitFor depend on them.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 8 * 3_600_000 });
  onTestFinished(() => void vi.useRealTimers());
  // Marks where the new events begin, so that the wait below is not met by a complete from an
  // earlier turn.
  const sent = engine.events(id).length;
  await engine.ask(id, 'The next day');
  await vi.waitFor(() => expect(types(engine.events(id).slice(sent))).toContain('complete'));
  expect((await conversation(id)).at(-1)).toBe('assistant: You said The next day');
});

it('sends the first words at once and the rest in few pieces, before anything that follows them', async () => {
  const id = await begin(function* () {
    for (const text of ['a', 'b', 'c']) yield { type: 'text_delta', text };
    yield { type: 'tool_start', toolName: 'Read', toolUseId: 't1', input: {} };
    yield { type: 'text_complete', text: 'abc', isIntermediate: true };
    yield { type: 'tool_result', toolUseId: 't1', result: 'fine', isError: false };
    yield* say('done');
  });
  await engine.ask(id, 'Go');
  const events = engine.events(id).slice(1);
  expect(types(events)).toEqual([
    'user_message',
    'text_delta',
    'text_delta',
    'tool_start',
    'text_complete',
    'tool_result',
    'text_complete',
    'complete',
  ]);
  // The first piece goes out alone. The next two are collected, and the start of the tool pushes
  // them out as one, so no window sees the tool before the text that preceded it.
  expect(events.filter((event) => event.type === 'text_delta').map(({ delta }) => delta)).toEqual(['a', 'bc']);
  // The text stands before the tool although its text_complete came after tool_start: its place is
  // where it began to stream.
  expect((await conversation(id)).slice(1, 3)).toEqual(['assistant: abc', 'tool: Running Read...']);
});

it('keeps calls apart to which the model server gave the same id', async () => {
  const id = await begin(function* ({ message }) {
    yield { type: 'tool_start', toolName: 'Read', toolUseId: 'call_0', input: {} };
    // Within one turn, a second start with the same id fills in the input of the same call and
    // does not open another.
    yield { type: 'tool_start', toolName: 'Read', toolUseId: 'call_0', input: { path: message } };
    yield { type: 'tool_result', toolUseId: 'call_0', result: `read ${message}`, isError: false };
    yield* say('done');
  });
  for (const path of ['a', 'b']) await engine.ask(id, path);
  const { messages } = (await engine.manager.getSession(id))!;
  const calls = messages.filter(({ role }) => role === 'tool');
  // Four starts leave two calls. In the second turn call_0 is a new call, and the result of the
  // first one stays as it was.
  expect(calls.map(({ toolInput, toolResult }) => [toolInput, toolResult])).toEqual([
    [{ path: 'a' }, 'read a'],
    [{ path: 'b' }, 'read b'],
  ]);
});

it('counts tokens for windows by context and for runs by what they cost', async () => {
  // The plain counts and the run counts differ on purpose, so that each expectation shows which of
  // them it was taken from.
  const usage = { inputTokens: 50, outputTokens: 7, costUsd: 0.5, runInputTokens: 80, runOutputTokens: 9 };
  const notices = new Map([
    ['/clear', MEMORY_CLEARED],
    ['/compact', compacted('engine.notice.compacted')],
  ]);
  const id = await begin(({ message }) => {
    const notice = notices.get(message);
    if (notice) return [notice, { type: 'complete' }];
    return [
      { type: 'text_complete', text: 'Hi' },
      { type: 'complete', usage },
    ];
  });
  const completions: unknown[] = [];
  engine.manager.onSessionComplete(({ tokenUsage }) => completions.push(tokenUsage));
  await engine.ask(id, 'one');
  await engine.ask(id, 'two');
  // Two turns of 50 give 50 and not 100: the input count is the size of the context now, so the
  // latest value replaces the one before.
  expect((await engine.manager.getSession(id))!.tokenUsage).toMatchObject({ inputTokens: 50, contextTokens: 50 });
  // The second completion carries the cost of its own turn, 80 and not 160.
  expect(completions[1]).toMatchObject({ runInputTokens: 80, runOutputTokens: 9, runCostUsd: 0.5 });
  for (const command of notices.keys()) {
    await engine.ask(id, 'more');
    await engine.ask(id, command);
    // Both commands empty the context. The message before each one fills it again, so the zero
    // cannot be left over from the command before.
    expect((await engine.manager.getSession(id))!.tokenUsage).toMatchObject({ inputTokens: 0, contextTokens: 0 });
  }
  // Output and cost add up and survive both commands. Four turns reported usage: 4 × 9 run output
  // tokens are 36, and 4 × 0.5 is 2.
  expect((await engine.manager.getSession(id))!.tokenUsage).toMatchObject({ outputTokens: 36, costUsd: 2 });
});

it('hands one message into the running turn where the backend takes it, and queues the rest', async () => {
  const steered: string[] = [];
  const more = Promise.withResolvers<void>();
  const id = await begin(async function* ({ message, agent }) {
    // Replaces the agent's method before the first event, so a test that has heard that event can
    // rely on it. push returns the new length, so the result is true and means that the message
    // was taken.
    agent.redirect = (text) => steered.push(text) > 0;
    yield { type: 'text_complete', text: `Working on ${message}`, isIntermediate: true };
    if (message === 'one') {
      await more.promise;
      // The agent gives the message back unread, and the engine has to run it as a turn of its
      // own.
      yield { type: 'steer_undelivered', message: 'two' };
    }
    yield* say(`Done with ${message}`);
  });
  // Has to come before the first message, since the session settles on its connection in its first
  // turn.
  letMessagesJoin();
  const turn = engine.ask(id, 'one');
  await engine.heard('text_complete', id);
  await engine.ask(id, 'two');
  await engine.ask(id, 'three');
  // The agent would have taken 'three' too; the engine holds it back while 'two' is on its way.
  expect(steered).toEqual(['two']);
  const statuses = () =>
    engine
      .events(id)
      .flatMap((event) => (event.type === 'user_message' ? `${event.message.content} ${event.status}` : []));
  expect(statuses()).toEqual(['one accepted', 'two queued', 'three queued']);
  more.resolve();
  await turn;
  await engine.heard('complete', id);
  // 'two' runs first although it came back to the queue after 'three' had joined it.
  expect(statuses().slice(3)).toEqual(['two processing', 'three processing']);
  expect((await conversation(id)).filter((line) => line.includes('Done'))).toEqual(
    ['one', 'two', 'three'].map((text) => `assistant: Done with ${text}`),
  );
});

function letMessagesJoin(): void {
  const connection = { slug: 'steering', name: 'Steering', providerType: 'anthropic', authType: 'api_key' } as const;
  addLlmConnection({ ...connection, midStreamBehavior: 'steer', createdAt: 0 } as never);
}

// A slash alone makes no command. A real one has to wait for a turn of its own, while a message
// that opens with a file path may join.
it.each([
  ['/compact', false],
  ['/src/a.ts is wrong', true],
])('hands %j into the running turn: %s', async (message, isHandedOver) => {
  const redirect = vi.fn(() => true);
  const id = await begin(async function* ({ agent, stopped }) {
    agent.redirect = redirect;
    yield { type: 'text_complete', text: 'Working', isIntermediate: true };
    await stopped;
  });
  letMessagesJoin();
  const turn = engine.ask(id, 'one');
  await engine.heard('text_complete', id);
  await engine.ask(id, message);
  // The flag becomes the number of calls: 1 when the message was handed over, 0 when it was
  // queued.
  expect(redirect).toHaveBeenCalledTimes(Number(isHandedOver));
  await engine.manager.cancelProcessing(id);
  await turn;
});

// In the first row the stop returns the message and the chat keeps no trace of it. In the second,
// queuedMessages is undefined, so nothing is returned and the message stays in the chat.
it.each([
  ['gives a message back', ['two'], []],
  ['keeps a message in the chat, if another one is told of it,', undefined, ['user: two']],
])('%s that the stopped agent had not read yet', async (_what, queuedMessages, kept) => {
  const id = await begin(async function* ({ agent, stopped }) {
    let unread: string | undefined;
    // Stores the text and reports it as taken, in one expression. takeSteering then hands out the
    // same text as not yet read.
    agent.redirect = (text) => Boolean((unread = text));
    agent.takeSteering = () => unread;
    yield { type: 'text_complete', text: 'Working', isIntermediate: true };
    await stopped;
  });
  letMessagesJoin();
  const turn = engine.ask(id, 'one');
  await engine.heard('text_complete', id);
  await engine.ask(id, 'two');
  // Has to come before the stop, which decides what happens to the waiting message.
  if (!queuedMessages) engine.manager.passOnWaiting(id);
  await engine.manager.cancelProcessing(id);
  await turn;
  expect((await engine.heard('interrupted', id)).queuedMessages).toEqual(queuedMessages);
  expect(await conversation(id)).toEqual(['user: one', 'assistant: Working', ...kept, 'info: Response interrupted']);
});

it('claims the message of an automatic retry once', () => {
  const pending = (deadlineMs: number) =>
    ({ autoRetryPending: { content: 'Hi', deadlineMs, committed: false } }) as ManagedSession;
  const waiting = pending(Date.now() + 1000);
  const claims = ['Other', 'Hi', 'Hi'].map((text) => claimAutoRetryPending(waiting, text));
  // 'Other' does not match and passes. The first 'Hi' is sent and marks the retry as committed, so
  // the second one is dropped as its double.
  expect(claims).toEqual(['send', 'send', 'drop']);
  const late = pending(Date.now() - 1);
  expect(claimAutoRetryPending(late, 'Hi')).toBe('send');
  // Past the deadline the same words are a new message, and the stale entry is removed with the
  // first claim.
  expect(late.autoRetryPending).toBeUndefined();
});

it('tells of a removed connection before anything goes to another account', async () => {
  await begin(echo);
  const connection = { type: 'cloud', providerType: 'anthropic', authType: 'none' } as const;
  for (const slug of ['work', 'home', 'school']) addLlmConnection({ ...connection, slug, name: slug.toUpperCase() });
  const session = (await engine.manager.createSession(engine.workspaceId, { llmConnection: 'work' })).id;
  await engine.manager.sendMessage(session, 'One');
  deleteLlmConnection('work');
  // Warming up must not count as the user's consent: the send below still has to be refused.
  await engine.manager.warmSession(session);
  await engine.manager.sendMessage(session, 'Two');
  // The error alone would not prove it; the agents' calls show that the message reached no other
  // account.
  expect(engine.agents.flatMap(({ calls }) => calls)).not.toContain('chat Two');
  expect((await conversation(session)).at(-1)).toMatch(/^error: Connection removed: .*"HOME"/);

  // The notice named HOME. After a restart with another default that consent would be for the
  // wrong account, so the next send is refused again, now naming SCHOOL, and only the one after it
  // goes through.
  await engine.close();
  engine = await startEngine(echo);
  setDefaultLlmConnection('school');
  await engine.manager.sendMessage(session, 'Two');
  expect((await conversation(session)).at(-1)).toContain('"SCHOOL"');
  await engine.manager.sendMessage(session, 'Two');
  expect((await conversation(session)).at(-1)).toBe('assistant: You said Two');
  expect((await engine.manager.getSession(session))!.llmConnection).toBe('school');
});

it('takes no message that waited for a yes to another account', async () => {
  const gate = Promise.withResolvers<void>();
  await begin(async function* (asked) {
    if (asked.message === 'One') await gate.promise;
    yield* echo(asked);
  });
  for (const slug of ['work', 'home']) {
    addLlmConnection({ slug, name: slug, providerType: 'anthropic', authType: 'none', createdAt: 0 });
  }
  const { id } = await engine.manager.createSession(engine.workspaceId, { llmConnection: 'work' });
  const texts = ['One', 'Two', 'Three'];
  const sent = texts.map((text) => engine.manager.sendMessage(id, text));
  // The connection may be removed only once 'One' is with its agent, or that message would be
  // refused as well.
  await vi.waitFor(() => expect(engine.agents[0]?.calls).toContain('chat One'));
  deleteLlmConnection('work');
  gate.resolve();
  await Promise.all(sent);
  await engine.heard('complete', id);
  const lines = await conversation(id);
  // 'Two' and 'Three' were sent before the notice appeared, so neither can be the user's answer to
  // it; each is refused by itself.
  expect(lines.filter((line) => line.startsWith('error: Connection removed'))).toHaveLength(2);
  expect(lines.filter((line) => line.startsWith('assistant'))).toEqual(['assistant: You said One']);
});

it('says so when what started a chat names a connection that is gone', async () => {
  await begin(echo);
  addLlmConnection({ slug: 'home', name: 'HOME', providerType: 'anthropic', authType: 'none' });
  const { rootPath: workspaceRootPath } = engine.manager.getWorkspaces()[0]!;
  // No connection called work was ever added here. Unlike one removed from a running chat, it is
  // replaced at once with a notice.
  const input = { workspaceId: engine.workspaceId, workspaceRootPath, prompt: 'Go', llmConnection: 'work' };
  const { sessionId } = await engine.manager.executePromptAutomation(input);
  await engine.manager.sendMessage(sessionId, 'On');
  // The notice appears before the first answer only, because the missing name is forgotten once it
  // has been told.
  expect(await conversation(sessionId)).toEqual([
    'user: Go',
    `info: The connection "work" doesn't exist any more, so "HOME" is used.`,
    'assistant: You said Go',
    'user: On',
    'assistant: You said On',
  ]);
});

it('tells the agent each time, and the user once, that the working folder is away', async () => {
  // The script answers by the context it was given, so each reply shows whether the note about the
  // folder reached the agent in that turn.
  await begin(({ context = '' }) => say(context.includes('cannot be found') ? 'Where is it?' : 'Done'));
  const workingDirectory = mkdtempSync(join(tmpdir(), 'velto-project-'));
  const { id } = await engine.manager.createSession(engine.workspaceId, { workingDirectory });
  renameSync(workingDirectory, `${workingDirectory}-moved`);
  await engine.ask(id, 'One');
  await engine.ask(id, '/review');
  // The agent is told again, as its answer shows, but the chat gets no second notice.
  await engine.ask(id, 'Two');
  renameSync(`${workingDirectory}-moved`, workingDirectory);
  await engine.ask(id, 'Three');
  rmSync(workingDirectory, { recursive: true });
  expect(await conversation(id)).toEqual([
    'user: One',
    `info: Directory not found: ${workingDirectory}`,
    'assistant: Where is it?',
    // Behind the notice it would be no command.
    'user: /review',
    'assistant: Done',
    'user: Two',
    'assistant: Where is it?',
    'user: Three',
    'assistant: Done',
  ]);
});
