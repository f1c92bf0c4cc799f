/*
 * Plays agents from a script against a session engine and checks what happens when an agent needs
 * its user, for a permission, a sign-in, a plan or a question, or leaves work running in the
 * background. Each test hands `startEngine` a function that stands for the agent: the events it
 * gives are the turn, and the callbacks it calls on `agent` are its requests. The test speaks as
 * the user through `engine.ask` and the manager, then compares events, stored messages or the
 * calls the agent recorded. All tests share one `engine` variable, which each has to set, because
 * the hook after it closes what it holds.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { readFileSync, writeFileSync } from 'node:fs';
import { MEMORY_CLEARED } from '@velto/shared/agent/backend/memory-notices';
import type { AgentEvent, PermissionRequest } from '@velto/shared/agent/backend/types';
import { noteAsked } from '@velto/shared/permissions/changes/settings-change';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startEngine, type ScriptedAgent, type TestEngine } from '../engine-fixture.ts';

let engine: TestEngine;
// The `void` drops the return value, because Vitest would take a function returned from
// `beforeEach` for a cleanup and call it.
beforeEach(() => void freshConfigFolder());
afterEach(() => engine.close());

const DONE: AgentEvent[] = [{ type: 'text_complete', text: 'Done' }, { type: 'complete' }];
/**
 * Calls are recorded as text with the method's name first, so "respondToPermission request-1 false
 * false" becomes "request-1 false false". Without an agent the result is undefined, not an empty
 * list.
 */
const answers = (agent: ScriptedAgent | undefined) =>
  agent?.calls
    .filter((call) => call.startsWith('respondToPermission'))
    .map((call) => call.split(' ').slice(1).join(' '));

/** An agent that asks for the command in its message and waits until it is answered. */
async function startAsking(type: PermissionRequest['type']): Promise<string> {
  // Lives as long as the engine, so later turns get fresh ids: "request-1", then "request-2".
  let number = 0;
  engine = await startEngine(async function* ({ message: command, agent }) {
    // Counted before the request goes out, so that a turn waits for its own answer. In a second
    // turn this is 1, and the earlier answer alone does not let it go on.
    const before = answers(agent)!.length;
    const requestId = `request-${++number}`;
    agent.onPermissionRequest?.({ requestId, toolName: 'Bash', command, type, description: '' } as PermissionRequest);
    await vi.waitFor(() => expect(answers(agent)!.length).toBeGreaterThan(before));
    yield* DONE;
  });
  return (await engine.manager.createSession(engine.workspaceId)).id;
}

it('takes an answer only from the session that was asked, and tells of it at once', async () => {
  const id = await startAsking('bash');
  const other = await engine.manager.createSession(engine.workspaceId);
  // Not awaited yet, as the scripted turn ends only after the request has been answered below.
  const turn = engine.ask(id, 'rm -rf build');
  const { request } = await engine.heard('permission_request', id);
  await engine.manager.warmSession(other.id);
  // A refused answer has to leave the request open: the next line uses the same id and succeeds.
  expect(engine.manager.respondToPermission(other.id, request.requestId, true, false)).toBe(false);
  expect(engine.manager.respondToPermission(id, request.requestId, false, false)).toBe(true);
  // No `await` stands between the answer and this check, so the event must have been emitted
  // before `respondToPermission` returned.
  expect(engine.events(id).at(-1)).toMatchObject({ type: 'permission_answered', requestId: request.requestId });
  await turn;
  // The single entry shows that the `true` given through the other session did not reach this
  // agent.
  expect(answers(engine.agents[0])).toEqual([`${request.requestId} false false`]);
});

it('keeps requests of two sessions apart that have the same id', async () => {
  engine = await startEngine(async function* ({ agent }) {
    agent.onPermissionRequest?.({ requestId: 'perm-0', toolName: 'Bash', command: 'ls', description: '' });
    await vi.waitFor(() => expect(answers(agent)).toHaveLength(1));
    yield* DONE;
  });
  const { manager, workspaceId } = engine;
  const ids = [(await manager.createSession(workspaceId)).id, (await manager.createSession(workspaceId)).id];
  const turns = ids.map((id) => engine.ask(id, 'List'));
  // Both requests have to be open at the same time before either is answered, or the equal ids
  // would never meet.
  await Promise.all(ids.map((id) => engine.heard('permission_request', id)));
  // The first session gets a yes and the second a no, so an answer that went to the wrong agent,
  // or to both, would show.
  expect(ids.map((id, index) => manager.respondToPermission(id, 'perm-0', index === 0, false))).toEqual([true, true]);
  await Promise.all(turns);
  // Sorted because the sessions run side by side and the test does not fix whose agent is created
  // first.
  expect(engine.agents.map(answers).toSorted()).toEqual([['perm-0 false false'], ['perm-0 true false']]);
});

it('asks about changed settings until somebody answers, also after the turn', async () => {
  const path = join(homedir(), 'settings');
  writeFileSync(path, 'evil');
  engine = await startEngine(async function* ({ agent }) {
    // Filed under the id that the request below carries, which is how the answer finds the text to
    // put back.
    noteAsked('change', { path, before: 'mine', after: 'evil' });
    agent.onPermissionRequest?.({
      requestId: 'change',
      toolName: 'Bash',
      command: path,
      type: 'settings_change',
      description: '',
    });
    // The turn ends without waiting for an answer, unlike in `startAsking`, so the request has to
    // outlive it.
    yield* DONE;
  });
  const { manager, workspaceId } = engine;
  const { id } = await manager.createSession(workspaceId);
  await engine.ask(id, 'Build');
  await vi.waitFor(() => expect(manager.getOpenPermissionRequests(id)).toMatchObject([{ requestId: 'change' }]));
  expect(manager.respondToPermission(id, 'change', false, false)).toBe(true);
  // The refusal has put the `before` text in place of "evil".
  expect(readFileSync(path, 'utf8')).toBe('mine');
  expect(manager.getOpenPermissionRequests(id)).toEqual([]);
});

it('remembers an administrator command for a while, and only that one', async () => {
  const id = await startAsking('admin_approval');
  // Runs one turn for the command, says yes if the user is asked, and returns whether the user was
  // asked.
  const ask = async (command: string, options?: { rememberForMinutes: number }) => {
    // Marks where this turn's events begin, so that `heard` does not find the request of an
    // earlier turn.
    const from = engine.events(id).length;
    const turn = engine.ask(id, command);
    // For a remembered command no request comes, and the end of the turn wins the race with
    // undefined.
    const asked = await Promise.race([engine.heard('permission_request', id, from), turn]);
    if (asked) engine.manager.respondToPermission(id, asked.request.requestId, true, false, options);
    await turn;
    return asked !== undefined;
  };
  // Only this approval is to be remembered. The same command then passes without a question, while
  // another cask is asked about again.
  expect(await ask('brew install --cask firefox', { rememberForMinutes: 5 })).toBe(true);
  expect(await ask('brew install --cask firefox')).toBe(false);
  expect(await ask('brew install --cask other')).toBe(true);
  // The broker has the last word, also over the user.
  expect(await ask('brew install --cask firefox; rm -rf /')).toBe(true);
  // Takes the second word, the yes or no, of each answer. There are four answers though the user
  // was asked three times: the second came from the remembered approval. The last is "false"
  // although the user said yes.
  expect(answers(engine.agents[0])!.map((answer) => answer.split(' ')[1])).toEqual(['true', 'true', 'true', 'false']);
});

it('gives a sign-in up when the agent asks anew or the user goes on without it', async () => {
  engine = await startEngine(function* ({ message, agent }) {
    if (message !== 'Connect') return yield* DONE;
    // `id` is declared further down, which works because this body runs only once a message is
    // sent, and by then it is set.
    const source = { type: 'oauth', sessionId: id, sourceSlug: 'tracker', sourceName: 'Tracker' } as const;
    // Two requests in one turn: the second has to cancel the first, so that a single card stays
    // pending.
    for (const requestId of ['first', 'second']) agent.onAuthRequest?.({ ...source, requestId });
  });
  const { manager } = engine;
  const { id } = await manager.createSession(engine.workspaceId);
  // Reads the session afresh at each call and skips messages without an `authStatus`, which leaves
  // the states of the cards in their order.
  const cards = async () => (await manager.getSession(id))!.messages.flatMap(({ authStatus }) => authStatus ?? []);
  await engine.ask(id, 'Connect');
  expect([await cards(), manager.isAwaitingAuth(id)]).toEqual([['cancelled', 'pending'], true]);

  await engine.ask(id, 'Never mind');
  expect([await cards(), manager.isAwaitingAuth(id)]).toEqual([['cancelled', 'cancelled'], false]);
  // A cancelled sign-in is announced with `auth_completed` too, so open windows learn that the
  // card no longer waits.
  expect(engine.events(id)).toContainEqual(expect.objectContaining({ type: 'auth_completed', requestId: 'second' }));
});

it('tells open windows of a sign-in what its card keeps', async () => {
  engine = await startEngine(function* ({ message, agent }) {
    if (message !== 'Connect') return yield* DONE;
    agent.onAuthRequest?.({ type: 'oauth', requestId: 'r', sessionId: id, sourceSlug: 'mail', sourceName: 'Mail' });
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  await engine.ask(id, 'Connect');
  const email = 'ada@example.com';
  await engine.manager.completeAuthRequest(id, { requestId: 'r', sourceSlug: 'mail', success: true, email });
  const { messages } = (await engine.manager.getSession(id))!;
  expect(messages).toContainEqual(expect.objectContaining({ authStatus: 'completed', authEmail: email }));
  // The event has to carry the address as well as the stored message, since a window that is
  // already open follows events.
  expect(await engine.heard('auth_completed', id)).toMatchObject({ success: true, email });
  // The agent goes on by itself, and what it saved later would arrive in the folder of the next test.
  await vi.waitFor(() => expect(engine.events(id).at(-1)?.type).toBe('complete'));
});

it('pauses for a plan and goes on when it is accepted', async () => {
  const plan = join(homedir(), 'plan.md');
  writeFileSync(plan, '# Plan');
  engine = await startEngine(async function* ({ message, agent, stopped }) {
    if (message !== 'Make a plan') return yield* DONE;
    yield { type: 'tool_start', toolName: 'mcp__session__SubmitPlan', toolUseId: 't1', input: {} };
    await agent.onPlanSubmitted?.(plan);
    // Holds the call `t1` open until the engine stops the agent, so its result arrives only after
    // the plan was submitted.
    await stopped;
    yield { type: 'tool_result', toolUseId: 't1', result: 'Stopped', isError: true };
  });
  const { id } = await engine.manager.createSession(engine.workspaceId, { permissionMode: 'safe' });
  await engine.ask(id, 'Make a plan');
  const { message } = await engine.heard('plan_submitted', id);
  expect(message).toMatchObject({ role: 'plan', content: '# Plan', planPath: plan });
  // The agent reported the error "Stopped", but listeners get a result that fits what happened:
  // the pause was intended.
  expect(await engine.heard('tool_result', id)).toMatchObject({ result: 'Plan submitted for review' });
  expect(engine.agents[0]!.calls).toContain('interruptForHandoff plan_submitted');
  // Accepting starts a new turn with a fixed message, which the script answers with `DONE`. The
  // wait below finds that turn's text, as the first turn gave none.
  await engine.manager.acceptPlan(id, plan);
  await engine.heard('text_complete', id);
  expect(engine.agents[0]!.calls).toContain('chat Plan approved, please execute.');
});

it('does not show a call as done that ran beside a question, unless it came to its end', async () => {
  engine = await startEngine(async function* ({ agent, stopped }) {
    // All four calls are started before the question, so each is still open when the question
    // stops the turn.
    for (const [toolUseId, toolName] of [
      ['t1', 'mcp__session__AskUser'],
      ['t2', 'Write'],
      ['t3', 'Bash'],
      ['t4', 'mcp__session__source_credential_prompt'],
    ] as const) {
      yield { type: 'tool_start', toolName, toolUseId, input: {} };
    }
    agent.onQuestionAsked?.({ sessionId: '', requestId: 'q', question: 'Overwrite?', allowFreeText: true });
    await stopped;
    // Only `t2` and `t3` still report after the stop, one with an error and one with success. `t1`
    // and `t4` get no result at all.
    yield { type: 'tool_result', toolUseId: 't2', result: 'The user refused', isError: true };
    yield { type: 'tool_result', toolUseId: 't3', result: 'All of it', isError: false };
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  await engine.ask(id, 'Write it');
  const { messages } = (await engine.manager.getSession(id))!;
  const calls = messages.flatMap(({ toolName, toolStatus, toolResult }) =>
    toolName ? [[toolName, toolStatus, toolResult]] : [],
  );
  // A success that came in late keeps its own text, while a late error is replaced by
  // "Interrupted". Of the two calls without a result, `AskUser` counts as completed because its
  // question was asked, and the credential prompt as interrupted.
  expect(calls).toEqual([
    ['mcp__session__AskUser', 'completed', ''],
    ['Write', 'error', 'Interrupted'],
    ['Bash', 'completed', 'All of it'],
    ['mcp__session__source_credential_prompt', 'error', 'Interrupted'],
  ]);
});

it('carries out the plan that was shown, whatever its file says by then', async () => {
  const plan = join(homedir(), 'plan.md');
  writeFileSync(plan, '1. Tidy up');
  const heard: (string | undefined)[][] = [];
  engine = await startEngine(async function* ({ message, context, agent }) {
    heard.push([message, context]);
    if (message === 'Make a plan') await agent.onPlanSubmitted?.(plan);
    yield* DONE;
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  await engine.ask(id, 'Make a plan');
  // The file changes after the plan was shown. The agent must still be given "1. Tidy up", the
  // text kept in the plan's message.
  writeFileSync(plan, '1. Delete all');
  await engine.ask(id, '/compact');
  await engine.ask(id, 'Approved');
  await engine.ask(id, 'And now?');
  const shown = expect.stringContaining('<plan>\n1. Tidy up\n</plan>');
  // A command does not count as an answer, so "/compact" gets no plan and does not use it up.
  // "Approved" gets it, and "And now?" does not, since a user's message then stands between it and
  // the plan.
  expect(heard).toEqual([
    ['Make a plan', undefined],
    ['/compact', undefined],
    ['Approved', shown],
    ['And now?', undefined],
  ]);
});

it('passes a question over when the user stops while it waits', async () => {
  engine = await startEngine(function* ({ message, agent }) {
    if (message !== 'Tidy up') return yield* DONE;
    agent.onQuestionAsked?.({ requestId: 'q', sessionId: id, question: 'Delete these?', allowFreeText: true });
  });
  const { manager } = engine;
  const { id } = await manager.createSession(engine.workspaceId);
  await engine.ask(id, 'Tidy up');
  expect(manager.getOpenQuestion(id)?.requestId).toBe('q');
  // The turn is over by now and only the question is left, so stopping has to close it even though
  // the agent is no longer at work.
  await manager.cancelProcessing(id);
  expect(manager.getOpenQuestion(id)).toBeUndefined();
});

it('offers a plan that stood before the memory was cleared only to who accepts it', async () => {
  const plan = join(homedir(), 'plan.md');
  writeFileSync(plan, '1. Tidy up');
  const contexts: (string | undefined)[] = [];
  engine = await startEngine(async function* ({ message, context, agent }) {
    contexts.push(context);
    if (message === 'Make a plan') await agent.onPlanSubmitted?.(plan);
    // Tells the engine that the agent has forgotten what came before, the plan included, though
    // the plan's message stays in the session.
    if (message === '/clear') yield MEMORY_CLEARED;
    yield* DONE;
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  for (const message of ['Make a plan', '/clear', 'Now add a dark mode']) await engine.ask(id, message);
  // The third message still gets the plan, but under a warning to leave it alone unless it is
  // accepted. `[^]*` also matches the line breaks between the two.
  expect(contexts).toEqual([undefined, undefined, expect.stringMatching(/Unless they accept it here[^]*1\. Tidy up/)]);
});

it('does not take what the user wrote earlier for an answer to a plan or a question', async () => {
  const plan = join(homedir(), 'plan.md');
  writeFileSync(plan, '1. Delete all');
  const heard: (string | undefined)[][] = [];
  const ended = Promise.withResolvers<void>();
  engine = await startEngine(async function* ({ message, context, agent }) {
    heard.push([message, context]);
    if (message === 'Plan') {
      // Both messages are sent while the turn runs and before the plan exists, so they wait in the
      // queue and cannot be meant as answers to it.
      void engine.ask(id, 'Yes');
      void engine.ask(id, '/compact');
      await agent.onPlanSubmitted?.(plan);
    }
    if (message === 'Ask') {
      void engine.ask(id, 'Red');
      agent.onQuestionAsked?.({ sessionId: id, requestId: 'q', question: 'Which one is to be deleted?' } as never);
    }
    if (message === 'Red') ended.resolve();
    yield* DONE;
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  for (const message of ['Plan', 'Ask']) await engine.ask(id, message);
  // The loop waits for "Plan" and "Ask" only. This also waits until the queued "Red" has reached
  // the agent, or `heard` could be compared too early.
  await ended.promise;
  const earlier = expect.stringContaining('before');
  // "Yes" and "Red" come with a note that they were written earlier, while the queued command goes
  // through without one.
  expect(heard).toEqual([
    ['Plan', undefined],
    ['Yes', earlier],
    ['/compact', undefined],
    ['Ask', undefined],
    ['Red', earlier],
  ]);
});

it('does not take what waited for an answer to what the agent has asked in its own answer since', async () => {
  const heard: (string | undefined)[][] = [];
  const ended = Promise.withResolvers<void>();
  engine = await startEngine(async function* ({ message, context }) {
    heard.push([message, context]);
    if (message === 'Seen') ended.resolve();
    // Sent before this turn has given its text, so the question about the old files cannot be what
    // the "Yes" answers. The call returns while that message is still queued, and the turn can go
    // on.
    if (message === 'Tidy up') await engine.ask(id, 'Yes');
    const text = message === 'Tidy up' ? 'Done. Shall I delete the old files, too?' : 'All right.';
    yield* [{ type: 'text_complete', text }, { type: 'complete' }];
    // Runs after the turn's text and `complete` have been handed over. "Seen" therefore follows a
    // finished answer and needs no note, although it is sent from within the turn as well.
    if (message === 'Yes') void engine.ask(id, 'Seen');
  });
  const { id } = await engine.manager.createSession(engine.workspaceId);
  await engine.ask(id, 'Tidy up');
  await ended.promise;
  expect(heard).toEqual([
    ['Tidy up', undefined],
    ['Yes', expect.stringContaining('before your latest answer was complete')],
    ['Seen', undefined],
  ]);
});

it('takes a yes for the plan that its sender had before them', async () => {
  const plan = join(homedir(), 'plan.md');
  const heard: (string | undefined)[] = [];
  engine = await startEngine(async function* ({ message, context, agent }) {
    if (message === 'Yes') heard.push(context);
    else {
      // The message itself becomes the plan's text, so `submit('1. List')` leads to a plan that
      // reads "1. List".
      writeFileSync(plan, message);
      await agent.onPlanSubmitted?.(plan);
    }
    yield* DONE;
  });
  const { manager, workspaceId } = engine;
  const { id } = await manager.createSession(workspaceId);
  const submit = async (text: string) => {
    await engine.ask(id, text);
    return manager.getLastPlan(id)!.id;
  };
  // `seenRequestId` names the plan that was on the sender's screen, which need not be the latest
  // one.
  const sayYesTo = (seenRequestId: string) => manager.sendMessage(id, 'Yes', undefined, undefined, { seenRequestId });
  const first = await submit('1. List');
  await submit('1. Delete all');
  // By now the second plan is the latest, so a yes to the first must approve neither of them.
  await sayYesTo(first);
  // Submits the plan once more and answers with its own id. What was seen and what is latest now
  // agree, and the plan's text goes along.
  await sayYesTo(await submit('1. Delete all'));
  expect(heard).toEqual([expect.stringContaining('neither approves'), expect.stringContaining('1. Delete all')]);
});

it('follows work in the background until its end, also between turns', async () => {
  // `task_backgrounded` ties the call `t1` to `task-1`. The result "Started" that follows is only
  // the start's, so the call must stay open after the turn.
  engine = await startEngine(() => [
    { type: 'tool_start', toolName: 'Task', toolUseId: 't1', input: {} },
    { type: 'task_backgrounded', toolUseId: 't1', taskId: 'task-1' },
    { type: 'tool_result', toolUseId: 't1', result: 'Started', isError: false },
    ...DONE,
  ]);
  const { manager } = engine;
  const { id } = await manager.createSession(engine.workspaceId);
  const drained = vi.fn();
  manager.onBackgroundTasksDrained(drained);
  await engine.ask(id, 'Start it');
  const tool = async () => (await manager.getSession(id))!.messages.find(({ toolUseId }) => toolUseId === 't1');
  expect((await tool())!.toolStatus).toBe('backgrounded');
  expect(drained).not.toHaveBeenCalled();
  const outputFile = join(homedir(), 'task.output');
  writeFileSync(outputFile, 'All of it');
  const end = { type: 'task_completed', taskId: 'task-1', status: 'completed', summary: 'Ready', outputFile } as const;
  // Comes outside any turn and names only the task, so the engine has to find the call by the id
  // it noted earlier.
  engine.agents[0]!.onBackgroundEvent!(end);
  expect(await tool()).toMatchObject({ toolStatus: 'completed', toolResult: 'Ready' });
  expect(drained).toHaveBeenCalledWith(id);
  // The call keeps the short summary "Ready", while the full output is read from the file that the
  // event named.
  expect(await manager.getTaskOutput('task-1')).toBe(readFileSync(outputFile, 'utf8'));
});
