/*
 * Tests what bounds a run: pauses and stops, token budgets, retention, the depth of chains and the
 * time limit of a draft, several of them across a restart. Each test scripts the agent through
 * `start`, saves a flow or a task and drives it over the RPC channels, then polls with `until`, as
 * runs move on in the background. `asked` holds the prompts that reached an agent, so its length
 * tells what has begun. A restart is `app.close()` and a second `start`, which empties `asked` but
 * keeps the files.
 */
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import { readAutomationHistory } from '@velto/shared/automations/history/store';
import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import { expect, test, vi } from 'vitest';
import { until } from '@velto/test-kit/waiting';
import type { FlowCallResult } from '../../flows/invoke-flow.ts';
import type { Asked } from '../../sessions/engine-fixture.ts';
import { app, asked, call, flowEnd, hang, root, runFlow, runTask, saveFlow, setUpRuns, start } from './runs-fixture.ts';

setUpRuns();

/**
 * The prompt is the id in capitals: steps('a', 'b') asks "A" and "B". None names a dependency, yet
 * a flow takes them one after another, while a task may run them side by side.
 */
const steps = (...ids: string[]) => ids.map((id) => ({ id, prompt: id.toUpperCase() }));
const snapshot = (runId: string) => call<FlowRunSnapshotDto>('flows:getRun', 'f', runId);
const states = ({ steps }: FlowRunSnapshotDto) => steps.map(({ state }) => state);
const sessions = () => app.engine.manager.getSessions();

test('a paused flow lets its step finish and starts no other; a stopped one ends its step', async () => {
  // Holds back the answer to A, so that the pause arrives while step a is still at work.
  const first = Promise.withResolvers<string>();
  await start((message, turn) => (message === 'A' ? first.promise : hang(turn)));
  await saveFlow({ steps: steps('a', 'b', 'c') });
  const runId = await runFlow();
  await call('flows:pause', 'f', runId);
  first.resolve('one');
  await until(async () => expect(states(await snapshot(runId))).toEqual(['done', 'pending', 'pending']));
  // Two resumes at once must start b a single time; a second start would make `asked` three long.
  await Promise.all([call('flows:resume', 'f', runId), call('flows:resume', 'f', runId)]);
  await until(() => expect(asked).toHaveLength(2));
  await call('flows:stop', 'f', runId);
  // Read without polling: the step is already cancelled when the stop returns.
  expect(states(await snapshot(runId))).toEqual(['done', 'cancelled', 'pending']);
  // Two sessions, for a and b. Step c never began, so it has no session, and its transcript below
  // is null.
  await until(() => expect(sessions().map(({ isProcessing }) => isProcessing)).toEqual([false, false]));
  expect(await call('flows:listRuns', 'f')).toMatchObject([{ status: 'stopped' }]);
  const messages = [{ content: 'A' }, { content: 'one' }];
  expect(await call('flows:getStepTranscript', 'f', runId, 'a')).toMatchObject({ messages });
  expect(await call('flows:getStepTranscript', 'f', runId, 'c')).toBeNull();
});

test('a run that was paused before a restart shows none of its steps at work, and also those to come', async () => {
  await start((_message, turn) => hang(turn));
  await saveFlow({ steps: [...steps('a'), { id: 'b', prompt: 'B', depends_on: ['a'] }] });
  const runId = await runFlow();
  await until(() => expect(asked).toHaveLength(1));
  await call('flows:pause', 'f', runId);
  expect(await snapshot(runId)).toMatchObject({ title: 'F', steps: [{ state: 'running' }, { state: 'pending' }] });
  // The step hangs, so the run is closed with a still marked as running. Nobody works on it after
  // the restart, and it must therefore come back as pending.
  await app.close();
  await start(() => 'one');
  const toCome = [{ id: 'a' }, { id: 'b' }].map((step) => ({ ...step, state: 'pending' }));
  expect(await snapshot(runId)).toMatchObject({ title: 'F', status: 'paused', steps: toCome });
});

test('a flow and a task pause at their budget, also when they are resumed, until it is raised', async () => {
  await start(() => 'one');
  // Each turn costs ten tokens, so a and b use up the 20 and c is held back.
  await saveFlow({ token_budget: 20, steps: steps('a', 'b', 'c') });
  const runId = await runFlow();
  const paused = { status: 'paused', failure: 'token budget exhausted (20/20)' };
  await until(async () => expect(await snapshot(runId)).toMatchObject(paused));
  // 20 of 20 is still spent, so the resumed run pauses again at once, with the same failure.
  await call('flows:resume', 'f', runId);
  expect(await snapshot(runId)).toMatchObject(paused);
  // A resume takes the budget from the saved flow: 20 is below 21, so c may start, although its
  // turn brings the total to 30. The budget holds back the next step and does not cut one short.
  await saveFlow({ token_budget: 21, steps: steps('a', 'b', 'c') });
  await call('flows:resume', 'f', runId);
  await flowEnd(runId);

  // With one node at a time, b cannot start beside a before the ten tokens of a are counted.
  const run = await runTask(steps('a', 'b'), { token_budget: 10, max_parallel: 1 });
  await until(() => expect(run.snapshot()).toMatchObject({ status: 'paused', tokensUsed: 10 }));
  run.resume();
  expect(run.snapshot().status).toBe('paused');
  // A, B and C of the flow and A of the task; the resume has not asked for B.
  expect(asked).toHaveLength(4);
  const file = join(root(), 'tasks', run.slug, 'task.yaml');
  // Changes the file behind the engine's back, so the resume has to read it again. The replacement
  // works because the task is stored as plain YAML, although the fixture sends JSON.
  writeFileSync(file, readFileSync(file, 'utf8').replace('token_budget: 10', 'token_budget: 11'));
  run.resume();
  await until(() => expect(run.snapshot().nodes.map(({ state }) => state)).toEqual(['done', 'done']));
});

test('old runs go with their hidden sessions, and so does a deleted flow', async () => {
  await start(() => 'one');
  // A retention of 1 leaves two runs after the third: the newest and the one before it.
  await saveFlow({ retention: 1, steps: steps('a') });
  // One after another, so that the order of the runs is certain; the list below has the newest
  // first.
  for (const runId of ['r1', 'r2', 'r3']) await flowEnd(await runFlow({ runId }));
  expect(await call('flows:listRuns', 'f')).toMatchObject([{ runId: 'r3' }, { runId: 'r2' }]);
  // Each run has one step and so one hidden session; that of r1 has gone with its run.
  await until(() => expect(sessions()).toHaveLength(2));
  // Those of a folder that somebody copied are still the other's.
  cpSync(join(root(), 'flows/f'), join(root(), 'flows/f copy'), { recursive: true });
  await call('flows:delete', 'f copy');
  await flowEnd(await runFlow({ runId: 'r4' }));
  // r4 has added a session and r2 has lost its own, which makes two again. Had the deleted copy
  // taken the sessions of r2 and r3 along, r4's would be alone.
  await until(() => expect(sessions()).toHaveLength(2));
  await call('flows:delete', 'f');
  await until(() => expect(sessions()).toEqual([]));
});

test('a flow runs in the folder that its file names with "~"', async () => {
  await start(() => 'Done');
  await saveFlow({ steps: steps('a'), cwd: '~' });
  const run = await flowEnd(await runFlow());
  const session = await app.engine.manager.getSession(run.steps[0]!.sessionId ?? '');
  // The session must hold the expanded home folder, since "~" means nothing as a working
  // directory.
  expect([run.status, session?.workingDirectory]).toEqual(['completed', homedir()]);
});

test('a flow that is broken by hand is listed with the place of the mistake, and does not run', async () => {
  await start(() => 'one');
  await saveFlow({ steps: steps('a') });
  expect(await call('flows:list')).toMatchObject([{ valid: true }]);
  writeFileSync(join(root(), 'flows/f/flow.yaml'), 'id: f\nid: g\nsteps:\n');
  expect(await call('flows:list')).toMatchObject([{ valid: false }]);
  expect(await call('flows:get', 'f')).toMatchObject({ validation: { errors: [{ path: 'line 2' }] } });
  await expect(runFlow()).rejects.toThrow('Refusing to run invalid flow');
});

test('an automation on "Stop" runs its flow once, and its history ends with that run', async () => {
  const automations = { Stop: [{ id: 'one', actions: [{ type: 'flow', flow: 'f' }] }] };
  writeFileSync(join(root(), 'automations.json'), JSON.stringify({ version: 2, automations }));
  // Every agent raises "Stop" in its turn, those of the flow's own steps included. Without a
  // guard, steps a and b would each start the flow again.
  await start(async (_message, { agent }) => {
    const { automationSystem, session } = agent.config!;
    await automationSystem!.executeAgentEvent('Stop', {}, undefined, { sessionId: session?.id });
    return 'one';
  });
  await saveFlow({ steps: steps('a', 'b') });
  await app.engine.ask((await app.engine.manager.createSession(app.engine.workspaceId)).id, 'Go');
  // The match also fixes the length of the list, so a second run would fail it.
  await until(async () => expect(await call('flows:listRuns', 'f')).toMatchObject([{ status: 'completed' }]));
  expect(readAutomationHistory(root())).toMatchObject([{ ok: true }]);
});

test("the steps of a flow are as deep in a chain as the automation's chat that ran it", async () => {
  await start(() => 'one');
  await saveFlow({ steps: steps('a') });
  const { manager, workspaceId } = app.engine;
  const origin = { workspaceId, workspaceRootPath: root(), prompt: 'Go' };
  // This chat is the first link of the chain, and the step of its flow must count as being just as
  // deep. A prompt automation that the step sets off would then be at depth 2, which is refused
  // with that number.
  const { sessionId: callerSessionId } = await manager.executePromptAutomation(origin);
  const { runId } = await manager.invokeFlow(workspaceId, { slug: 'f', wait: true, callerSessionId });
  const sourceSessionId = (await flowEnd(runId!)).steps[0]!.sessionId;
  await expect(manager.executePromptAutomation({ ...origin, sourceSessionId })).rejects.toThrow('depth 2');
});

test('the end of a flow does not set the step of a stopped run to work again', async () => {
  const inner = Promise.withResolvers<string>();
  await start(async (message, turn) => {
    if (message !== 'A') return inner.promise;
    // Step a starts flow g and then hangs, so it is still at work when the stop comes.
    await getSessionScopedToolCallbacks(turn.agent.config!.session!.id)!.runFlowFn!({ slug: 'g' } as never);
    return hang(turn);
  });
  await saveFlow({ steps: steps('a') });
  await saveFlow({ id: 'g', steps: steps('b') });
  const runId = await runFlow();
  await until(() => expect(asked).toEqual(['A', 'B']));
  await call('flows:stop', 'f', runId);
  // After the stop, so that the news of g's end finds a session that has been stopped.
  inner.resolve('two');
  // That no message came means something only once g has ended. The notice would contain the word
  // "finished".
  await until(async () => expect(await call('flows:listRuns', 'g')).toMatchObject([{ status: 'completed' }]));
  expect(await call('flows:getStepTranscript', 'f', runId, 'a')).not.toMatchObject({
    messages: expect.arrayContaining([expect.objectContaining({ content: expect.stringContaining('finished') })]),
  });
});

test('a flow that goes on after a restart still knows which flows led to it', async () => {
  const runFrom = ({ agent }: Asked, slug: string) =>
    getSessionScopedToolCallbacks(agent.config!.session!.id)!.runFlowFn!({ slug } as never) as Promise<FlowCallResult>;
  await start(async (message, turn) => {
    // Builds the chain f, then g. Step b of g hangs, so that both runs are open when the app
    // closes.
    if (message === 'A') await runFrom(turn, 'g');
    return hang(turn);
  });
  await saveFlow({ steps: steps('a') });
  await saveFlow({ id: 'g', steps: steps('b') });
  await runFlow();
  await until(() => expect(asked).toEqual(['A', 'B']));
  const [inner] = await call<{ runId: string }[]>('flows:listRuns', 'g');
  await app.close();
  // After the restart the step of g tries to start f and answers with the error that it gets; had
  // the call gone through, there would be no text to return.
  await start(async (_message, turn) => (await runFrom(turn, 'f')).error!);
  await call('flows:resume', 'g', inner!.runId);
  // f is level 1 and g level 2, so f once more would be level 3. The number is right only if g's
  // run has kept where it came from.
  const refusals = [{ flow: 'f', reason: expect.stringContaining('level 3') }];
  await until(async () =>
    expect(await call('flows:getRun', 'g', inner!.runId)).toMatchObject({ status: 'completed', steps: [{ refusals }] }),
  );
});

test('a repair takes from the cache what has not changed, and a vote is asked of a session', async () => {
  // The first check sends back node a alone, the second one passes.
  const verdicts = ['VERDICT: FAIL — nodes=a — again', 'VERDICT: PASS'];
  await start((message) => (message.includes('VERDICT') ? verdicts.shift()! : 'same'));
  const run = await runTask([
    { id: 'a', prompt: 'A', replicas: 2, aggregate: 'vote' },
    { id: 'b', prompt: 'B ${nodes.a.output}', depends_on: ['a'], cache: 'pure' },
  ]);
  expect(await run.waitUntilSettled()).toMatchObject({ status: 'completed' });
  // The vote over a's two replicas is put to a session twice: in the first round and in the
  // repair.
  expect(asked.filter((message) => message.includes('<result number="2">\nsame'))).toHaveLength(2);
  // The repaired a says "same" again, so b's prompt is unchanged and its answer comes from the
  // cache.
  expect(asked.filter((message) => message.endsWith('B same'))).toHaveLength(1);
});

test('an approval that is given again after a restart wakes nothing', async () => {
  await start((_message, turn) => hang(turn));
  const run = await runTask([{ id: 'a', prompt: 'A', approval: true }]);
  await call('tasks:approve', 't', run.runId, 'a', 'approved');
  await call('tasks:pause', 't', run.runId);
  await app.close();
  await start(() => 'one');
  // The approval was already recorded before the restart, so giving it again is refused. It must
  // not load the run either, which is why `run` is null below.
  expect(await call('tasks:approve', 't', run.runId, 'a', 'approved')).toBe(false);
  expect(await call('tasks:get', 't', run.runId)).toMatchObject({ run: null });
});

test('a task that goes on after a restart leaves no tile in progress', async () => {
  await start((_message, turn) => hang(turn));
  const { runId } = await runTask(steps('a'));
  await until(() => expect(asked).toHaveLength(1));
  await app.close();
  await start(() => 'VERDICT: PASS');
  await call('tasks:resume', 't', runId);
  const columns = () => sessions().map(({ kanbanColumn }) => kanbanColumn ?? '');
  // Three sessions: the task's chat, the node's session that was cut off and the one that took its
  // place. They are sorted because their order does not matter here; a tile still in progress
  // would break the match.
  await until(() => expect(columns().toSorted()).toEqual(['done', 'done', 'todo']));
});

test('a draft that never answers ends its generation', async () => {
  await start((_message, turn) => hang(turn));
  const window = app.connect();
  const generated = new Promise((resolve) => window.on('tasks:generated', (_id, result) => resolve(result)));
  // The spy lets real timers run and merely records them, so the test can pick out the one of 180
  // seconds and call it by hand instead of waiting three minutes.
  const timers = vi.spyOn(globalThis, 'setTimeout');
  await window.invoke('tasks:generate', app.engine.workspaceId, { goal: 'G' });
  const [timeUp] = timers.mock.calls.find(([, delay]) => delay === 180_000)!;
  timers.mockRestore();
  // The time must run out while the draft is at work, not before it has been asked.
  await until(() => expect(asked).toHaveLength(1));
  timeUp();
  expect(await generated).toMatchObject({ slug: '', error: 'Task generation timed out' });
});
