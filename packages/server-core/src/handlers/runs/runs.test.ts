/*
 * Tests flows and tasks from the saved spec to the end of the run: contracts, retries, repairs,
 * approvals, plans, questions and what survives a restart. The replies given to `start` tell
 * prompts apart by their wording: one that starts with "The task" is the check that judges a
 * finished task, and it is answered with a VERDICT. A FAIL sends nodes back for repair, a PASS
 * completes the run. Before a restart the tests read the live run object; after it they ask over
 * the channels, since that object belongs to the closed engine.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { getSessionScopedToolCallbacks } from '@velto/shared/agent/session-callback-registry';
import { addLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { setupI18n } from '@velto/shared/i18n/setup';
import type { FlowGetResult } from '@velto/shared/protocol/flows';
import type { TaskGenerateResult, TaskResultsDto } from '@velto/shared/protocol/tasks';
import { saveTaskSpec, taskFolders } from '@velto/shared/tasks/storage';
import { expect, test, vi } from 'vitest';
import { until } from '@velto/test-kit/waiting';
import type { FlowCallResult } from '../../flows/invoke-flow.ts';
import type { SessionAgent } from '../../sessions/agent.ts';
import { AgentRuntime } from '../../sessions/agents/agent-runtime.ts';
import type { Asked } from '../../sessions/engine-fixture.ts';
import {
  app,
  asked,
  call,
  createTask,
  flowEnd,
  hang,
  root,
  runFlow,
  runTask,
  saveFlow,
  setUpRuns,
  start,
} from './runs-fixture.ts';

setUpRuns();

async function submitPlan({ agent }: Asked): Promise<void> {
  // Replicas plan at the same time, and one would read the file while another empties it.
  const plan = join(root(), `${agent.config!.session!.id}.md`);
  writeFileSync(plan, 'The plan');
  // The callback takes the path and not the text, so the file has to be written first.
  await agent.onPlanSubmitted?.(plan);
}

/**
 * The request id is the same for every session, so questions are told apart by their session. The
 * answer does not come back from this callback: it reaches the agent as a further message, which
 * is why callers hang after asking.
 */
const ask = ({ agent }: Asked) =>
  agent.onQuestionAsked?.({ requestId: 'q', sessionId: '', question: 'Which?', allowFreeText: true });

test('a flow retries a broken contract, skips by its guard, and closes with a result and a judgement', async () => {
  await start((message) => {
    // The first answer, "words", breaks the contract of step a. The retry answers with the string
    // "7", which the contract turns into the number 7.
    if (message.startsWith('Previous attempt failed')) return '{"n": "7"}';
    return message.startsWith('A flow has finished') ? '{"results": [{"met": true}]}' : 'words';
  });
  await saveFlow({
    result: 'Sum up',
    acceptance: ['Good'],
    outputs: [{ name: 'n', type: 'number', from: '${steps.a.output.n}' }],
    steps: [
      { id: 'a', prompt: 'A', outputs: [{ name: 'n', type: 'number' }], retry: { limit: 1, backoff: { base: 0.01 } } },
      { id: 'b', prompt: 'B' },
      { id: 'c', prompt: 'C', when: '${steps.a.output.n} != 7' },
    ],
  });
  // The spaces around the input are dropped: the prompt and the rerun below both have "May".
  const runId = await runFlow({ input: ' May ' });
  const end = await flowEnd(runId);
  expect(end).toMatchObject({
    status: 'completed',
    outputs: { n: 7 },
    resultText: 'words',
    acceptance: [{ met: true }],
  });
  // Step a needed two attempts. Step c is skipped with no attempt, because its guard asks whether
  // 7 differs from 7.
  expect(end.steps.map(({ state, attempt }) => `${state} ${attempt}`)).toEqual(['done 2', 'done 1', 'skipped 0']);
  // The third prompt, after the two attempts of a, is that of b: the run's input, then the output
  // of a, then its own text.
  expect(asked[2]).toMatch(/^For this run:\nMay\n[^]*<step id="a">\n\{"n": "7"\}\n<\/step>\n\nB$/);
  // Two sessions for the attempts of a and one for b. The sessions of the closing passes are
  // removed after the end, hence the polling.
  await until(() => expect(app.engine.manager.getSessions()).toHaveLength(3));
  const again = await call<{ runId: string }>('flows:rerun', 'f', runId);
  expect(await flowEnd(again.runId)).toMatchObject({ input: 'May' });
  // The id "f" is taken, and a flow saved as new may not replace it, so it gets the next free
  // slug.
  expect((await saveFlow({ steps: [{ id: 'a', prompt: 'A' }] }, true)).slug).toBe('f-2');
});

test('the end of a session that timed out does not settle the next attempt', async () => {
  // A turn that is stopped ends with empty text. When the first attempt times out, that late
  // ending arrives while the second attempt is at work and must not count as its result.
  await start((_message, turn) => hang(turn));
  await saveFlow({ steps: [{ id: 'a', prompt: 'A', timeout: 0.05, retry: { limit: 1 } }] });
  const end = await flowEnd(await runFlow());
  // A limit of 1 allows one retry, so the second attempt is the last, and it has to fail through
  // its own timeout.
  expect(end).toMatchObject({ failure: '1 step failed: a (timed out after 0.05s)', steps: [{ attempt: 2 }] });
  await setupI18n().changeLanguage('de');
  // `said` carries what is needed to put the stored English failure into another language.
  expect(translateEngineText(end.failure!, end.said)).toBe(
    '1 Schritt ist fehlgeschlagen: a (Zeit abgelaufen nach 0.05 s)',
  );
  // The instance is shared, so the language is set back for the tests that follow.
  await i18n.changeLanguage('en');
});

test('quitting leaves a run interrupted, and it goes on where it was', async () => {
  // Step a is answered and b hangs, so the quit comes with one step done and one at work.
  await start((message, turn) => (message.endsWith('A') ? 'one' : hang(turn)));
  await saveFlow({
    concurrency: 'single',
    steps: [
      { id: 'a', prompt: 'A' },
      { id: 'b', prompt: 'B ${steps.a.output}' },
    ],
  });
  const runId = await runFlow();
  await until(() => expect(asked).toHaveLength(2));
  // The first run still has b at work, and a flow with single concurrency refuses a second run
  // meanwhile.
  await expect(runFlow()).rejects.toThrow('declares concurrency: single');
  expect(await call('flows:list')).toMatchObject([{ lastRun: { status: 'running' } }]);
  expect(await call('flows:getActiveRuns')).toMatchObject([{ runId, steps: [{ id: 'a' }, { state: 'running' }] }]);
  await app.close();
  await start(() => 'two');
  // A run that was interrupted is not active until somebody resumes it.
  expect(await call('flows:getActiveRuns')).toEqual([]);
  // The ten tokens of a were saved; the turn of b was cut off before it reported any.
  expect(await call('flows:listRuns', 'f')).toMatchObject([{ status: 'interrupted', tokensUsed: 10 }]);
  await call('flows:resume', 'f', runId);
  const steps = [{ tokens: 10 }, { tokens: 10 }];
  expect(await flowEnd(runId)).toMatchObject({ status: 'completed', tokensUsed: 20, steps });
  // Only b is asked again. Its prompt opens with the note about the cut-off attempt and takes
  // "one" from the saved output of a.
  expect(asked).toEqual([expect.stringMatching(/^The last attempt was cut off.*\nB one$/)]);
});

test('a node that a quit cut off begins anew, and is told so', async () => {
  await start((_message, turn) => hang(turn));
  const { runId } = await runTask([{ id: 'a', prompt: 'A' }]);
  await until(() => expect(asked).toHaveLength(1));
  await app.close();
  await start(() => 'Done');
  await call('tasks:resume', 't', runId);
  // `start` has emptied `asked`, so the first entry is what the node was told after the restart.
  await until(() => expect(asked[0]).toMatch(/^The last attempt was cut off.*\n\nA$/));
});

// In the open case somebody looks at the chat after the restart, which lets the waiting message go
// out on its own. In the closed case nothing is asked before the run is resumed.
test.each([
  ['closed', []],
  ['open', ['In German']],
])('what was written to a node at work holds after a quit and after a repair: its chat is %s', async (view, heard) => {
  await start((_message, turn) => hang(turn));
  const run = await runTask([{ id: 'a', prompt: 'A' }]);
  await until(() => expect(asked).toHaveLength(1));
  const { manager } = app.engine;
  const { sessionId = '' } = run.snapshot().nodes[0]!;
  void manager.sendMessage(sessionId, 'In German');
  // Two messages, the node's prompt and the user's, must be stored before the app closes, or there
  // would be nothing to carry over.
  await until(async () => expect((await manager.getSession(sessionId))?.messages).toHaveLength(2));
  await app.close();
  const verdicts = ['VERDICT: FAIL — too short', 'VERDICT: PASS'];
  await start((message, turn) => {
    // In the open case the old chat is busy with the message when the run resumes.
    if (message === 'In German') return hang(turn);
    return message.startsWith('The task') ? verdicts.shift()! : 'Done';
  });
  // Loading the session is what wakes its waiting message.
  if (view === 'open') await app.engine.manager.getSession(sessionId);
  await until(() => expect(asked).toEqual(heard));
  await call('tasks:resume', 't', run.runId);
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'completed' }));
  // The new attempt takes the message over, so the old chat must not go on working at it.
  expect(await app.engine.manager.getSession(sessionId)).toMatchObject({ isProcessing: false });
  // The new attempt, the check that fails, the repair and the check that passes. Both the new
  // attempt and the repair repeat the user's words after the node's own prompt.
  expect(asked).toEqual([
    ...heard,
    expect.stringMatching(/^The last attempt[^]*\n\nA\n\n[^]*\nIn German\n/),
    expect.stringMatching(/^The task/),
    expect.stringMatching(/^The previous result[^]*\n\nA\n\n[^]*\nIn German\n/),
    expect.stringMatching(/^The task/),
  ]);
});

test('what waits in the chat of an earlier attempt goes to the next one, and not to the old agent', async () => {
  await start((message, turn) => {
    // The first attempt fails with an error, and the second one, whose prompt is longer than "A",
    // hangs.
    if (message === 'A') throw new Error('The model is away');
    return hang(turn);
  });
  const run = await runTask([{ id: 'a', prompt: 'A', retry: { limit: 1 } }]);
  await until(() => expect(asked).toHaveLength(2));
  const { manager } = app.engine;
  const current = run.snapshot().nodes[0]!.sessionId;
  // The task's own chat has no `taskNodeId`, so what is left is the session of the failed first
  // attempt.
  const { id: first } = manager.getSessions().find(({ id, taskNodeId }) => taskNodeId && id !== current)!;
  void manager.sendMessage(first, 'In German');
  // "In German" has started a turn in the old chat, which hangs; "Briefly" therefore has to wait
  // behind it.
  await until(() => expect(asked).toHaveLength(3));
  await manager.sendMessage(first, 'Briefly');
  await app.close();
  await start((_message, turn) => hang(turn));
  await call('tasks:resume', 't', run.runId);
  await until(() => expect(asked).toContainEqual(expect.stringMatching(/A\n\n[^]*\nIn German\n[^]*\nBriefly\n/)));
  // One prompt carries both messages. A second entry would mean that the old chat had been woken
  // to answer them as well.
  expect(asked).toHaveLength(1);
});

test('the chat of an iteration that is done stays its user’s when the next one begins after a quit', async () => {
  const paused = Promise.withResolvers<string>();
  await start(() => paused.promise);
  const run = await runTask([{ id: 'a', prompt: 'A', loop: { until: '${output} contains two', max: 2 } }]);
  await until(() => expect(asked).toHaveLength(1));
  const { sessionId = '' } = run.snapshot().nodes[0]!;
  // Paused before the answer arrives. "one" does not contain "two", so a second iteration is due,
  // but the pause keeps it pending until after the restart.
  run.pause();
  paused.resolve('one');
  await until(() => expect(run.snapshot().nodes).toMatchObject([{ state: 'pending' }]));
  await app.close();
  // One reply serves two ends: "two" finishes the loop and "VERDICT: PASS" satisfies the check.
  await start((message, turn) => (message === 'Why?' ? hang(turn) : 'VERDICT: PASS two'));
  void app.engine.manager.sendMessage(sessionId, 'Why?');
  await until(() => expect(asked).toHaveLength(1));
  await call('tasks:resume', 't', run.runId);
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'completed' }));
  // The second iteration works in a session of its own. The user's question in the chat of the
  // finished one is still being answered, so the run has neither stopped it nor taken it over.
  expect(await app.engine.manager.getSession(sessionId)).toMatchObject({ isProcessing: true });
});

/** The second of two replicas is told "In German" while both work; `answer` is for the check and what it sends back. */
async function writeToReplica(answer: Parameters<typeof start>[0]) {
  const written = Promise.withResolvers<string>();
  // The check and the repair go to `answer`; everything else waits for `written`, so that both
  // replicas are at work when the message is sent.
  await start((message, turn) => (/^The (?:task|previous)/.test(message) ? answer(message, turn) : written.promise));
  // Items count from 1 and the ids of replicas from 0: "a#1" is asked "A2".
  const run = await runTask([{ id: 'a', prompt: 'A${item}', replicas: 2 }]);
  await until(() => expect(asked).toHaveLength(2));
  const { manager } = app.engine;
  const { id } = manager.getSessions().find(({ taskNodeId }) => taskNodeId === 'a#1')!;
  await manager.sendMessage(id, 'In German');
  // Released after the message was sent; it also answers the turn that the message itself causes.
  written.resolve('Done');
  return run;
}

/**
 * Each call makes a fresh pair of verdicts, enough for one failed check and one that passes.
 */
const rejectOnce = () => {
  const verdicts = ['VERDICT: FAIL — too short', 'VERDICT: PASS'];
  return (message: string) => (message.startsWith('The task') ? verdicts.shift()! : 'Done');
};

function expectHeardInRepair(): void {
  // Looks at the repair prompts alone, and sorts them because replicas are asked side by side. The
  // prompt of the first replica ends right after "A1"; the message may appear in that of the
  // second and nowhere else.
  const repaired = asked.filter((message) => message.startsWith('The previous result'));
  expect(repaired.toSorted()).toEqual([
    expect.stringMatching(/\nA1$/),
    expect.stringMatching(/\nA2\n[^]*\nIn German\n/),
  ]);
}

test('what was written to a replica holds for its item after a repair', async () => {
  // No restart here: the run that heard the message also does the repair.
  const run = await writeToReplica(rejectOnce());
  expect(await run.waitUntilSettled()).toMatchObject({ status: 'completed' });
  expectHeardInRepair();
});

test('what was written to a replica that is done holds after a quit and a repair', async () => {
  const { runId } = await writeToReplica((_message, turn) => hang(turn));
  // The check begins when both replicas are done, so the message has been answered by then and has
  // to be found again in what was stored.
  await until(() => expect(asked.at(-1)).toMatch(/^The task/));
  await app.close();
  await start(rejectOnce());
  await call('tasks:resume', 't', runId);
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'completed' }));
  expectHeardInRepair();
});

test('what was written to a replica holds after a quit in the middle of its repair', async () => {
  // The check fails and the repair hangs, so the quit falls between the repair's prompt and its
  // answer.
  const { runId } = await writeToReplica((message, turn) =>
    message.startsWith('The task') ? 'VERDICT: FAIL — too short' : hang(turn),
  );
  await until(() => expect(asked).toContainEqual(expect.stringMatching(/^The previous result[^]*In German/)));
  await app.close();
  await start((_message, turn) => hang(turn));
  await call('tasks:resume', 't', runId);
  // The prompt after the restart has to carry the message a second time, since the repair that had
  // it never finished.
  await until(() => expect(asked).toContainEqual(expect.stringMatching(/A2\n[^]*\nIn German\n/)));
});

test('what a user writes to a node while its input is summarised is not its result', async () => {
  // Keeps the summary of the input open. The node then has a session already but has not sent its
  // prompt, which leaves room for a message from the user to come first.
  const summary = Promise.withResolvers<string>();
  const agent = { runMiniCompletion: () => summary.promise, dispose: () => {} } as unknown as SessionAgent;
  const create = vi.spyOn(AgentRuntime.prototype, 'createTemporary').mockResolvedValue(agent);
  await start((message) => (message.startsWith('The task') ? 'VERDICT: PASS' : `${message}!`));
  const run = await runTask([{ id: 'a', prompt: 'A ${inputs.x}', inputs: { x: { from: 'long', summarize: true } } }]);
  await until(() => expect(create).toHaveBeenCalled());
  const { manager } = app.engine;
  // Skips the task's own chat, and waits for the message to be taken before the summary is
  // released.
  for (const { id, taskNodeId } of manager.getSessions()) if (taskNodeId) await manager.sendMessage(id, 'In German');
  summary.resolve('short');
  await run.waitUntilSettled();
  // Restored before the last check, so that a failure there cannot leave the prototype mocked for
  // later tests.
  create.mockRestore();
  // The agent repeats each prompt with "!". The result must be the answer to "A short", although
  // "In German!" was the first thing said in that chat.
  expect(run.graph.nodeOutputs).toEqual({ a: { text: 'A short!' } });
});

test('a new attempt is told the question that the user has answered', async () => {
  let isFirst = true;
  await start(async (message, turn) => {
    if (message.startsWith('The task')) return 'VERDICT: PASS';
    // The turn that receives the answer fails, which uses up the first attempt after the question
    // was settled.
    if (!isFirst) throw new Error('The model is away');
    isFirst = false;
    await turn.agent.onQuestionAsked?.({ requestId: 'q', sessionId: '', question: 'Delete all?', allowFreeText: true });
    return hang(turn);
  });
  const run = await runTask([{ id: 'a', prompt: 'A', retry: { limit: 1 } }]);
  const { manager } = app.engine;
  // The session does not exist at first, so the callback throws and is tried again; `until` hands
  // back the id once the question is open.
  const sessionId = await until(() => {
    const id = run.snapshot().nodes[0]!.sessionId!;
    expect(manager.getOpenQuestion(id)).toBeDefined();
    return id;
  });
  await manager.answerQuestion(sessionId, 'Yes');
  // The new attempt has a new session that never saw the exchange, so its prompt has to repeat
  // both the question and the answer.
  await until(() => expect(asked.at(-1)).toMatch(/^Previous[^]*Delete all\?[^]*with: Yes/));
});

test('a node that was stopped in a paused run begins anew, and is told so', async () => {
  await start((_message, turn) => hang(turn));
  const run = await runTask([{ id: 'a', prompt: 'A' }]);
  await until(() => expect(asked).toHaveLength(1));
  await call('tasks:pause', 't', run.runId);
  // In a run that is going on, such a stop would fail the node and the run. Here the run is
  // paused, so the node is merely marked as cancelled and may begin again.
  await app.engine.manager.cancelProcessing(run.snapshot().nodes[0]!.sessionId!);
  await until(() => expect(run.snapshot().nodes).toMatchObject([{ state: 'cancelled' }]));
  await call('tasks:resume', 't', run.runId);
  await until(() => expect(asked[1]).toMatch(/^The last attempt was cut off.*\n\nA$/));
});

test('a run that cannot write its files fails', async () => {
  await start(() => {
    // Puts a file where the run needs a folder for its steps, while the step is at work. The start
    // was recorded without trouble, and writing down the result then fails.
    writeFileSync(join(root(), 'flows/f/runs/r/steps'), '');
    return 'one';
  });
  await saveFlow({ steps: [{ id: 'a', prompt: 'A' }] });
  expect((await flowEnd(await runFlow({ runId: 'r' }))).failure).toContain('could not be recorded');
  // The id becomes a folder name, so one that leads out of the folder is refused before anything
  // runs.
  await expect(runFlow({ runId: '../x' })).rejects.toThrow('Invalid name');
});

test('a run whose start can not be written down leaves the last one in its place', async () => {
  await start(() => 'one');
  await saveFlow({ steps: [{ id: 'a', prompt: 'A' }] });
  await flowEnd(await runFlow({ runId: 'r1' }));
  const { runId } = await runTask([{ id: 'a', prompt: 'A' }]);
  // A folder with the name of the file to be written makes the write fail: EISDIR on most systems,
  // EPERM on Windows.
  for (const path of ['flows/f/runs/r2/spec.json', 'tasks/t/runs/run-9/spec.json'])
    mkdirSync(join(root(), path), { recursive: true });
  await expect(runFlow({ runId: 'r2' })).rejects.toThrow(/EISDIR|EPERM/);
  await expect(call('tasks:run', { slug: 't', runId: 'run-9' })).rejects.toThrow(/EISDIR|EPERM/);
  // The failed start must not count as the latest run: the list still has r1, and the task still
  // shows its first run.
  expect(await call('flows:list')).toMatchObject([{ lastRun: { runId: 'r1' } }]);
  expect(await call('tasks:getResults', 't')).toMatchObject({ runId });
});

test('an agent hears of the flow that it started, whose step cannot start it again', async () => {
  await start(async (message, { agent }) => {
    // The news of the end needs an answer of its own, or the chat would start the flow once more.
    if (message.startsWith('Flow "f"')) return 'Noted';
    const run = getSessionScopedToolCallbacks(agent.config!.session!.id)!.runFlowFn as (
      request: object,
    ) => Promise<FlowCallResult>;
    // The chat's call succeeds, and it says "Started". The step of f makes the same call and is
    // refused, so the refusal becomes its answer and, through output "o", part of the news.
    return (await run({ slug: 'f' })).error ?? 'Started';
  });
  await saveFlow({ outputs: [{ name: 'o', from: '${steps.a.output}' }], steps: [{ id: 'a', prompt: 'A' }] });
  await app.engine.ask((await app.engine.manager.createSession(app.engine.workspaceId)).id, 'Go');
  await until(() => expect(asked.at(-1)).toMatch(/^Flow "f" finished: completed[^]*further up this chain \(f\)/));
});

test('a run that an agent started is repeated in the folder of its chat', async () => {
  await start(() => 'Done');
  const { manager, workspaceId } = app.engine;
  await saveFlow({ steps: [{ id: 'a', prompt: 'A' }] });
  // The flow names no folder, so the run takes that of its caller. The rerun has no caller and has
  // to find the folder in the record of the first run.
  const { runId } = await manager.invokeFlow(workspaceId, { slug: 'f', wait: true, callerCwd: root() });
  const again = await call<{ runId: string }>('flows:rerun', 'f', runId);
  const { steps } = await flowEnd(again.runId);
  expect(manager.getSessionWorkingDirectory(steps[0]!.sessionId!)).toBe(root());
});

test('an automation starts a flow, and windows hear of its run', async () => {
  const automations = { FlagChange: [{ actions: [{ type: 'flow', flow: 'f' }] }] };
  writeFileSync(join(root(), 'automations.json'), JSON.stringify({ version: 2, automations }));
  await start(() => 'one');
  await saveFlow({ steps: [{ id: 'a', prompt: 'A' }] });
  // Connected after the save, whose own "flows:changed" the window would otherwise take for that
  // of the run.
  const window = app.connect();
  const changed = new Promise((resolve) => window.on('flows:changed', resolve));
  await window.invoke('flows:list', app.engine.workspaceId);
  const { id } = await app.engine.manager.createSession(app.engine.workspaceId, { hidden: true });
  // Raises the FlagChange event that the automation waits for.
  await app.engine.manager.flagSession(id);
  await changed;
  const run = { status: 'completed', invokedBy: { kind: 'automation' } };
  await until(async () => expect(await call('flows:listRuns', 'f')).toMatchObject([run]));
});

test('neither the end of a flow nor another agent says yes to a plan', async () => {
  // Holds the flow's step until the chat has submitted its plan, so that the news of the end
  // arrives while the plan waits for approval.
  const gate = Promise.withResolvers<string>();
  const told: (string | undefined)[] = [];
  await start(async (message, turn) => {
    if (message.includes('Step')) return gate.promise;
    // Collects the context that came with the messages from the flow and from the other agent;
    // every other message to the chat is answered with a plan.
    if (/^(Flow|Go ahead)/.test(message)) told.push(turn.context);
    else await submitPlan(turn);
    return 'Done';
  });
  const { manager, workspaceId } = app.engine;
  await saveFlow({ steps: [{ id: 'a', prompt: 'Step' }] });
  const { id } = await manager.createSession(workspaceId);
  // Names the chat as the one to be told, without waiting for the run.
  await manager.invokeFlow(workspaceId, { slug: 'f', notifySessionId: id });
  await app.engine.ask(id, 'Make a plan');
  gate.resolve('Done');
  // Without this notice the agent could read the message as the user's consent to the plan.
  const notice = expect.stringMatching(/^This is not from the user/);
  await until(() => expect(told).toEqual([notice]));

  const { id: other } = await manager.createSession(workspaceId);
  // Gives the other chat its tool callbacks without a turn of its own.
  await manager.warmSession(other);
  await app.engine.ask(id, 'Make another plan');
  await getSessionScopedToolCallbacks(other)!.sendAgentMessageFn!(id, 'Go ahead');
  await until(() => expect(told).toEqual([notice, notice]));
  const said = (await manager.getSession(id))!.messages.filter(({ role }) => role === 'user');
  // The stored purpose keeps the messages apart, though all four have the role of a user.
  expect(said.map(({ purpose }) => purpose)).toEqual(['message', 'run', 'message', 'agent']);
});

test('a repair lets a route choose the other branch, and starts a loop afresh', async () => {
  // The first answer holds no verdict, so the check asks once more. The second names no node, so
  // everything is repaired; the third passes.
  const verdicts = ['No idea', 'VERDICT: FAIL — wrong way', 'VERDICT: PASS'];
  await start((message) => {
    if (message.includes('VERDICT')) return verdicts.shift()!;
    // The route picks x at first. Its repair prompt quotes the reason of the check, "wrong way",
    // and that makes it pick y.
    if (message.includes('ROUTE')) return message.includes('wrong way') ? 'ROUTE: y' : 'ROUTE: x';
    // Echoes the last line with a plus. The loop asks "L" and gets "L+", then asks "LL+" and gets
    // "LL++", which ends it.
    return `${message.split('\n').at(-1)}+`;
  });
  const run = await runTask([
    { id: 'r', kind: 'route', prompt: 'R' },
    { id: 'x', prompt: 'X', depends_on: ['r'] },
    { id: 'y', prompt: 'Y${item}', depends_on: ['r'], replicas: 2, trigger: 'one_success' },
    { id: 'l', prompt: 'L${carry}', loop: { until: '${output} contains ++', max: 2 } },
  ]);
  const { status, nodes } = await run.waitUntilSettled();
  expect([status, ...nodes.map(({ state }) => state)]).toEqual(['completed', 'done', 'skipped', 'done', 'done']);
  // x ran in the first round but has lost its output, since the route no longer leads there. The
  // loop ends at "LL++" again; had it gone on from its old carry, the text would be longer.
  expect(asked.at(-1)).toContain('(x)\n(no output)\n### y (y)\nY1+\n\n---\n\nY2+\n### l (l)\nLL++');
  const chats = app.engine.manager.getSessions();
  // The chats of the task and its nodes all bear the same labels.
  expect(new Set(chats.map(({ labels }) => String(labels))).size).toBe(1);
  // Nothing that the engine has asked passes for what the chat's user said.
  expect(chats.flatMap(({ preview }) => preview ?? [])).toEqual([]);
});

test('an old verdict does not pass a later run', async () => {
  let isBroken = false;
  await start((message) => {
    // In the second run the node still answers, and the check fails with an error.
    if (isBroken && message !== 'A') throw new Error('The model is away');
    return 'VERDICT: PASS';
  });
  const { orchestratorSessionId, status } = await (await runTask([{ id: 'a', prompt: 'A' }])).waitUntilSettled();
  expect(status).toBe('completed');
  isBroken = true;
  // Uses the same chat, which still holds "VERDICT: PASS" from the first run. The new run must not
  // read that as its own verdict.
  await call('tasks:run', { slug: 't', orchestratorSessionId });
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'failed' }));
});

test('an approval outlives a restart, but not a stop', async () => {
  await start(() => 'VERDICT: PASS');
  const nodes = [
    { id: 'a', prompt: 'A', approval: true },
    { id: 'z', kind: 'finally', prompt: 'Z', depends_on: ['a'] },
  ];
  // Created one after the other, so the first gets slug "t" and the second "t-2".
  const [waiting, stopped] = [await runTask(nodes), await runTask(nodes)];
  await call('tasks:stop', 't-2', stopped.runId);
  await app.close();
  await start(() => 'Tidied');
  // The stop has withdrawn the approval for good, so it cannot be given after the restart either.
  expect((await call<TaskResultsDto>('tasks:getResults', 't-2')).pendingApprovals).toBeUndefined();
  expect(await call('tasks:approve', 't-2', stopped.runId, 'a', 'approved')).toBe(false);
  // The other run can be decided on without a resume, and the decision sets it going. A second
  // decision on the same node is refused.
  expect(await call('tasks:approve', 't', waiting.runId, 'a', 'rejected', 'No')).toBe(true);
  expect(await call('tasks:approve', 't', waiting.runId, 'a', 'approved')).toBe(false);
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'failed' }));
  // The rejected node is never asked, nor is the check, but the "finally" node runs all the same.
  expect(asked).toEqual(['Z']);
});

test('who approves a step reads what it will be given', async () => {
  // The output contains something that looks like a placeholder. It has to reach the next prompts
  // as plain text and must not be resolved a second time.
  await start(() => 'Paid ${params.who}');
  const gate = { depends_on: ['a'], approval: true };
  const { runId } = await runTask([
    { id: 'a', prompt: 'A' },
    { id: 'b', prompt: 'Send ${nodes.a.output}', ...gate },
    { id: 'c', prompt: 'File ${inputs.note}', inputs: { note: '${nodes.a.output}' }, ...gate },
    { id: 'd', prompt: 'Call ${item}', replicas: 2, ...gate },
  ]);
  // Matches the whole list, so it also fails when an approval too many is waiting.
  const waitsFor = (pendingApprovals: object[]) =>
    until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ pendingApprovals }));
  const single = [
    { nodeId: 'b', prompt: 'Send Paid ${params.who}' },
    { nodeId: 'c', prompt: 'File Paid ${params.who}' },
  ];
  await waitsFor([...single, { nodeId: 'd' }]);
  // Approving the node as a whole starts nothing yet: it is now split into its replicas, and each
  // waits with its own prompt.
  await call('tasks:approve', 't', runId, 'd', 'approved');
  await waitsFor([...single, { nodeId: 'd#0', prompt: 'Call 1' }, { nodeId: 'd#1', prompt: 'Call 2' }]);
});

test.each<[string, (turn: Asked) => unknown]>([
  ['a question', ask],
  ['a plan', submitPlan],
])('a node waits through %s, and ends when its session is deleted', async (_what, pause) => {
  await start(async (_message, turn) => {
    await pause(turn);
    return hang(turn);
  });
  const { manager } = app.engine;
  const run = await runTask([{ id: 'a', prompt: 'A' }]);
  // Read anew at each call, as the node has no session at first.
  const sessionId = () => run.snapshot().nodes[0]!.sessionId!;
  await until(() => expect(manager.isAwaitingAnswer(sessionId()) || manager.isAwaitingPlan(sessionId())).toBe(true));
  // Waiting for the user does not pause the run.
  expect(run.snapshot().status).toBe('running');
  // Nobody can answer any more, so the node is cancelled and the run fails instead of waiting
  // forever.
  await manager.deleteSession(sessionId());
  expect(await run.waitUntilSettled()).toMatchObject({ status: 'failed', nodes: [{ state: 'cancelled' }] });
});

test.each<[string, (turn: Asked) => unknown, (id: string) => unknown]>([
  ['an answer', () => {}, () => {}],
  ['a question', (turn) => ask(turn), (id) => app.engine.manager.answerQuestion(id, 'This')],
  ['a plan', submitPlan, (id) => app.engine.manager.acceptPlan(id)],
])('a command that is sent to a node at work leaves %s of it as it is', async (what, pause, goOn) => {
  // Keeps the node at work until the command has been sent, so that the command waits behind the
  // node's own turn.
  const gate = Promise.withResolvers<void>();
  await start(async (message, turn) => {
    if (message === '/model haiku') return 'Set model to Haiku';
    if (message !== 'A') return message.startsWith('The task') ? 'VERDICT: PASS' : 'Done';
    await gate.promise;
    await pause(turn);
    // Asking or planning stops the turn, and `hang` returns then; the work goes on in a later
    // turn.
    return what === 'an answer' ? 'Done' : hang(turn);
  });
  const { manager } = app.engine;
  const run = await runTask([{ id: 'a', prompt: 'A' }]);
  await until(() => expect(asked).toEqual(['A']));
  const { sessionId = '' } = run.snapshot().nodes[0]!;
  await manager.sendMessage(sessionId, '/model haiku');
  gate.resolve();
  await until(() => expect(asked).toContain('/model haiku'));
  // The node's turn and that of the command must both be over before the next step.
  await until(async () => expect(await manager.getSession(sessionId)).toMatchObject({ isProcessing: false }));
  // Sent once more while the question or the plan is open. It must not be taken for the user's
  // answer to it.
  if (what !== 'an answer') await manager.sendMessage(sessionId, '/model haiku');
  await goOn(sessionId);
  expect(await run.waitUntilSettled()).toMatchObject({ status: 'completed' });
  // The reply to the command, "Set model to Haiku", must not become the node's output.
  expect(run.graph.nodeOutputs).toEqual({ a: { text: 'Done' } });
});

test('a node whose question is open at a restart goes on with the answer', async () => {
  await start(async (_message, turn) => {
    await ask(turn);
    return hang(turn);
  });
  const { runId } = await runTask([{ id: 'a', prompt: 'A', replicas: 2 }]);
  const children = () => app.engine.manager.getSessions().filter(({ taskNodeId }) => taskNodeId);
  // Both replicas have to be waiting before the restart, so that neither would be asked from the
  // start again.
  await until(() => expect(children().filter(({ id }) => app.engine.manager.getOpenQuestion(id))).toHaveLength(2));
  await app.close();
  await start((message) => (message.includes('answered') ? 'Done' : 'VERDICT: PASS'));
  const [early, late] = children();
  const answer = (session = early!) => app.engine.manager.answerQuestion(session.id, 'This');
  // The first question is answered while no run is there, and its turn ends before the resume. The
  // run has to find this result in the chat.
  await answer();
  await until(async () =>
    expect(await app.engine.manager.getSession(early!.id)).toMatchObject({ isProcessing: false }),
  );
  await call('tasks:resume', 't', runId);
  // The second is answered after the resume, when the run is already waiting for it.
  await answer(late);
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'completed' }));
  // Neither replica got its prompt again, and the check sees an answer from each.
  expect(asked).not.toContain('A');
  expect(asked.at(-1)).toContain('Done\n\n---\n\nDone');
});

test.each([
  ['a node', 'is stopped'],
  ['a node', 'was cut off, once it is begun anew'],
  ['the check', 'is stopped'],
  ['the check', 'was cut off, once it is begun anew'],
])('a question of %s goes with a run that %s', async (asker, end) => {
  await start(async (message, turn) => {
    // Anyone but the asker gets "Done": when the check is to ask, "A" gives false against true and
    // is answered at once.
    if (message.startsWith('The task') !== (asker === 'the check')) return 'Done';
    await ask(turn);
    return hang(turn);
  });
  const { runId, orchestratorSessionId } = await runTask([{ id: 'a', prompt: 'A' }]);
  const questions = () =>
    app.engine.manager.getSessions().flatMap(({ id }) => app.engine.manager.getOpenQuestion(id) ?? []);
  await until(() => expect(questions()).toHaveLength(1));
  if (end === 'is stopped') {
    await call('tasks:stop', 't', runId);
    await until(() => expect(questions()).toEqual([]));
  } else {
    await app.close();
    await start(() => 'VERDICT: PASS');
    // A restart keeps the question, since the run could still be resumed with its answer.
    expect(questions()).toHaveLength(1);
    // A new run instead of a resume gives the old one up, and its question has gone by the time
    // the call returns.
    await call('tasks:run', { slug: 't', orchestratorSessionId });
    expect(questions()).toEqual([]);
  }
  // Lets the last run settle, so that no work goes on into the clean-up.
  await until(async () =>
    expect(await call('tasks:getResults', 't')).toMatchObject({
      runStatus: expect.stringMatching(/stopped|completed/),
    }),
  );
});

test('a stop also ends the check that is at work', async () => {
  await start((message, turn) => (message.startsWith('The task') ? hang(turn) : 'Done'));
  const { runId, orchestratorSessionId } = await runTask([{ id: 'a', prompt: 'A' }]);
  // The node's prompt and the check's: the node is done, and what is at work is the check in the
  // task's chat.
  await until(() => expect(asked).toHaveLength(2));
  await call('tasks:stop', 't', runId);
  const { manager } = app.engine;
  await until(async () =>
    expect(await manager.getSession(orchestratorSessionId!)).toMatchObject({ isProcessing: false }),
  );
});

test.each([
  ['a step that asks', 'cancelled'],
  ['the check', 'done'],
])('whoever stops %s in its chat ends it: nothing is asked again, and its run fails', async (stopped, state) => {
  await start(async (message, turn) => {
    if (message.startsWith('The task')) return hang(turn);
    if (stopped === 'the check') return 'Done';
    await ask(turn);
    return hang(turn);
  });
  const run = await runTask([{ id: 'a', prompt: 'A' }]);
  const { manager } = app.engine;
  const isThere = () => (stopped === 'the check' ? asked.length === 2 : manager.isAwaitingAnswer(sessionId()));
  // The check works in the task's own chat, a step in the session of its node.
  const sessionId = () => (stopped === 'the check' ? run.orchestratorSessionId : run.snapshot().nodes[0]!.sessionId)!;
  await until(() => expect(isThere()).toBe(true));
  await manager.cancelProcessing(sessionId());
  // With the check stopped, the node stays done but the run fails, for nobody has judged it.
  expect(await run.waitUntilSettled()).toMatchObject({ status: 'failed', nodes: [{ state }] });
  // Nothing was retried: "A" and the check in one case, "A" alone in the other.
  expect(asked).toHaveLength(stopped === 'the check' ? 2 : 1);
});

test('a check that fails says why it has judged nothing', async () => {
  await start((message) => {
    if (message === 'A') return 'Done';
    throw new Error('The model is away');
  });
  await (await runTask([{ id: 'a', prompt: 'A' }])).waitUntilSettled();
  // The error of the model becomes the reason, so a failed run does not look like one that was
  // judged and rejected.
  const verdict = { result: 'unparsed', reason: 'The model is away' };
  expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'failed', verdict });
});

test('a task that is edited moves to its new project, and is judged with its new model and permissions', async () => {
  await start(() => 'VERDICT: PASS');
  addLlmConnection({ slug: 'second', name: 'Second', providerType: 'anthropic', authType: 'api_key', createdAt: 0 });
  const nodes = [{ id: 'a', prompt: 'A' }];
  const { orchestratorSessionId: id } = await createTask(nodes, {
    project: 'p1',
    defaults: { permissionMode: 'allow-all', model: 'small' },
  });
  // Saves the same task again from its chat; the chat takes over the project and the defaults.
  const edit = (defaults: object) => createTask(nodes, { project: 'p2', defaults }, { attachToExistingSession: id });
  const defaults = { permissionMode: 'ask', model: 'large' };
  await edit(defaults);
  const { manager } = app.engine;
  expect(await manager.getSession(id)).toMatchObject({ projectId: 'p2', ...defaults });
  // The user now chooses a mode in the chat itself. The next edit leaves the task's "ask" as it
  // was and changes the connection, so "safe" must stay and the connection must follow.
  await manager.setSessionPermissionMode(id, 'safe');
  await edit({ ...defaults, llmConnection: 'second' });
  expect(await manager.getSession(id)).toMatchObject({ permissionMode: 'safe', llmConnection: 'second' });
});

test('the steps of a task work in the project that it was moved to, and its editor can move it back', async () => {
  await start(() => 'VERDICT: PASS');
  const nodes = [{ id: 'a', prompt: 'A' }];
  const { orchestratorSessionId } = await createTask(nodes, { project: 'p1' });
  const { manager } = app.engine;
  // Moved in the chat and not in the editor; the run's session for node a has to follow the chat
  // into p2.
  await manager.setSessionProjectId(orchestratorSessionId, 'p2');
  await call('tasks:run', { slug: 't', orchestratorSessionId });
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'completed' }));
  expect(manager.getSessions().map(({ projectId }) => projectId)).toEqual(['p2', 'p2']);
  // Names the project that the task was created with. It still counts as a move, since the chat is
  // in p2 by now.
  await createTask(nodes, { project: 'p1' }, { attachToExistingSession: orchestratorSessionId });
  expect(await manager.getSession(orchestratorSessionId)).toMatchObject({ projectId: 'p1' });
});

test('a task that is edited runs in the folder that it names now, and is called so on the board', async () => {
  await start(() => 'VERDICT: PASS');
  const nodes = [{ id: 'a', prompt: 'A' }];
  const [before, now] = ['before', 'now'].map((name) => join(root(), name)) as [string, string];
  for (const folder of [before, now]) mkdirSync(folder, { recursive: true });
  const { orchestratorSessionId } = await createTask(nodes, { cwd: before });
  const edit = (cwd: string) =>
    createTask(nodes, { cwd, title: 'New name' }, { attachToExistingSession: orchestratorSessionId });
  // A folder that does not exist is refused, with its name in the message.
  await expect(edit(join(root(), 'missing'))).rejects.toThrow('missing');
  // Accepted because "~" is expanded before the folder is looked for.
  await edit('~');
  await edit(now);
  await call('tasks:run', { slug: 't', orchestratorSessionId });
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'completed' }));
  const sessions = app.engine.manager.getSessions().map(({ name, workingDirectory }) => [name, workingDirectory]);
  // Keyed by the names on the board: the task's chat has its new title, the node's session its id,
  // and both work in the new folder.
  expect(Object.fromEntries(sessions)).toEqual({ 'New name': now, a: now });
});

test('a task whose chat is deleted stops', async () => {
  await start((_message, turn) => hang(turn));
  const run = await runTask([
    { id: 'a', prompt: 'A' },
    { id: 'b', prompt: 'B', kind: 'finally', depends_on: ['a'] },
  ]);
  await until(() => expect(asked).toEqual(['A']));
  // Deleting the task's chat counts as a stop. Unlike a rejected approval, it does not let the
  // "finally" node run.
  await app.engine.manager.deleteSession(run.orchestratorSessionId!);
  expect(await run.waitUntilSettled()).toMatchObject({ status: 'stopped', nodes: [{ state: 'cancelled' }, {}] });
  // What remains is the session of node a, which has to come to rest.
  await until(() => expect(app.engine.manager.getSessions()).toMatchObject([{ isProcessing: false }]));
  expect(asked).toEqual(['A']);
});

test('a step that stops to ask fails, and what depends on it does not run', async () => {
  await start(async (_message, turn) => {
    await ask(turn);
    return hang(turn);
  });
  await saveFlow({
    steps: [
      { id: 'a', prompt: 'A' },
      { id: 'b', prompt: 'B', depends_on: ['a'] },
    ],
  });
  const { status, steps } = await flowEnd(await runFlow());
  // A node of a task waits for its user, but a flow has nobody to answer, so the question ends the
  // step at once. Step b is never asked.
  expect([status, steps[0]!.failure, asked.length]).toEqual(['failed', expect.stringContaining('nobody can give'), 1]);
});

// With all permissions the plan would need an approval that a flow cannot get, so the step fails.
// In safe mode the plan is all that the step can deliver, and it counts as its result.
test.each([
  ['allow-all', 'failed', { failure: expect.stringContaining('approval of a plan') }],
  ['safe', 'completed', { state: 'done' }],
])('a step in mode %s that submits a plan leaves its flow %s', async (permissionMode, status, step) => {
  await start(async (_message, turn) => {
    await submitPlan(turn);
    return hang(turn);
  });
  await saveFlow({ steps: [{ id: 'a', prompt: 'A', permissionMode }] });
  expect(await flowEnd(await runFlow())).toMatchObject({ status, steps: [step] });
});

const planThenWork = async (message: string, turn: Asked): Promise<string> => {
  // Approval comes as a message that begins with "Plan approved"; any other prompt, such as the
  // check, passes.
  if (message !== 'A') return message.startsWith('Plan approved') ? 'Done' : 'VERDICT: PASS';
  await submitPlan(turn);
  return hang(turn);
};
const openPlan = async () => {
  // Takes the first of the waiting approvals, so a test that needs one must have waited for it.
  const [approval] = (await call<TaskResultsDto>('tasks:getResults', 't')).pendingApprovals ?? [];
  return approval!;
};

test('what is approved after a restart is what the user read, though the task was changed meanwhile', async () => {
  await start(() => 'VERDICT: PASS');
  const { runId, graph } = await runTask([{ id: 'a', prompt: 'Sweep the floor', approval: true }]);
  await app.close();
  await start(() => 'VERDICT: PASS');
  // Changes the stored task but not the run, which keeps the spec that it started with. Otherwise
  // the user would approve one prompt and the agent would get another.
  saveTaskSpec(root(), { ...graph.spec, nodes: [{ ...graph.spec.nodes[0]!, prompt: 'Sell the house' }] });
  const pendingApprovals = [{ prompt: 'Sweep the floor' }];
  expect(await call('tasks:getResults', 't')).toMatchObject({ pendingApprovals });
  await call('tasks:approve', 't', runId, 'a', 'approved');
  await until(() => expect(asked[0]).toBe('Sweep the floor'));
});

test('what a repair has changed is approved anew, also over a restart', async () => {
  // Counts outside the reply, so the numbers go on over the restart and show which draft a prompt
  // was built from.
  let drafts = 0;
  const reply = (message: string) => {
    // Every check sends back node a. Its new draft changes the prompt of b, so the approval
    // already given for b no longer holds.
    if (message.includes('VERDICT')) return 'VERDICT: FAIL — nodes=a — too long';
    return message.endsWith('A') ? `draft ${++drafts}` : 'Sent';
  };
  await start(reply);
  const { runId } = await runTask([
    { id: 'a', prompt: 'A' },
    { id: 'b', prompt: 'Send ${nodes.a.output}', depends_on: ['a'], approval: true },
  ]);
  const waitsWith = (prompt: string) =>
    until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ pendingApprovals: [{ prompt }] }));
  await waitsWith('Send draft 1');
  await call('tasks:approve', 't', runId, 'b', 'approved');
  await waitsWith('Send draft 2');
  await app.close();
  await start(reply);
  await call('tasks:resume', 't', runId);
  // The same draft waits as before the restart: node a was done and is not asked again.
  await waitsWith('Send draft 2');
  expect(asked).toEqual([]);
  expect(await call('tasks:approve', 't', runId, 'b', 'approved')).toBe(true);
  // Approved, sent and judged once more, so the third draft needs yet another approval.
  await waitsWith('Send draft 3');
});

test('a node waits until its plan is approved, also over a restart', async () => {
  await start(planThenWork);
  const { runId } = await runTask([
    { id: 'a', prompt: 'A', replicas: 2 },
    { id: 'b', prompt: 'B ${nodes.a.output}', depends_on: ['a'] },
  ]);
  // Each replica plans for itself, so there are two approvals, numbered from 0.
  const plans = [0, 1].map((index) => ({ nodeId: `a#${index}`, plan: { text: 'The plan' } }));
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ pendingApprovals: plans }));
  const approve = (planId?: string) => call('tasks:approve', 't', runId, 'a#0', 'approved', '', planId);
  // Of a plan that another has replaced since the window showed it, or of the step before it had one.
  expect([await approve('plan-earlier'), await approve()]).toEqual([false, false]);
  const { id } = (await openPlan()).plan!;
  // Two windows may press the button at the same moment; the first approval counts and the second
  // is told no.
  expect(await Promise.all([approve(id), approve(id)])).toEqual([true, false]);
  const stateOf = async (nodeId: string) =>
    (await call<TaskResultsDto>('tasks:getResults', 't')).nodes.find(({ id: one }) => one === nodeId)?.state;
  await until(async () => expect(await stateOf('a#0')).toBe('done'));
  // The approved replica has left the list, and the other one still waits.
  expect((await openPlan()).nodeId).toBe('a#1');
  await app.close();
  await start(planThenWork);
  // The chat's own button serves too, once the run goes on.
  await call('tasks:resume', 't', runId);
  await app.engine.manager.acceptPlan((await openPlan()).plan!.sessionId);
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'completed' }));
  expect(asked.filter((message) => message === 'A')).toEqual([]);
  // No replica planned anew, and b gets both results in order.
  expect(asked).toContain('B Done\n\n---\n\nDone');
});

test('a plan that was accepted in its chat while no run was there is not made again', async () => {
  await start(planThenWork);
  const { runId } = await runTask([{ id: 'a', prompt: 'A', replicas: 2 }]);
  await until(async () =>
    expect((await call<TaskResultsDto>('tasks:getResults', 't')).pendingApprovals).toHaveLength(2),
  );
  const plans = (await call<TaskResultsDto>('tasks:getResults', 't')).pendingApprovals!.map(
    ({ plan }) => plan!.sessionId,
  );
  await app.close();
  const slow = Promise.withResolvers<string>();
  await start((message, turn) =>
    turn.agent.config!.session!.id === plans[1] ? slow.promise : planThenWork(message, turn),
  );
  const { manager } = app.engine;
  // Both plans are accepted in their chats while the run is not loaded, so no run hears of it.
  for (const id of plans) await manager.acceptPlan(id);
  // The first replica has finished by the time of the resume and the second is still at work. The
  // run must take the stored result of one and wait for the other.
  await until(async () => expect(await manager.getSession(plans[0]!)).toMatchObject({ isProcessing: false }));
  await call('tasks:resume', 't', runId);
  slow.resolve('Late');
  await until(async () => expect(await call('tasks:getResults', 't')).toMatchObject({ runStatus: 'completed' }));
  expect(asked).not.toContain('A');
  // The check sees the early and the late result in the order of the replicas.
  expect(asked.at(-1)).toContain('Done\n\n---\n\nLate');
});

test('a plan that is turned down fails its node, and one made in Explore is its result', async () => {
  await start(planThenWork);
  // In safe mode the plan itself is the result, so this run completes with no approval.
  const planned = await runTask([{ id: 'a', prompt: 'A', permissionMode: 'safe' }]);
  expect(await planned.waitUntilSettled()).toMatchObject({ status: 'completed' });
  // The slug "t" is taken by the first task, so the calls below use the one that came back. The
  // retries are there to show that a rejection does not use them.
  const { slug, runId } = await runTask([{ id: 'a', prompt: 'A', retry: { limit: 2 } }]);
  await until(async () =>
    expect(await call('tasks:getResults', slug)).toMatchObject({ pendingApprovals: [{ nodeId: 'a' }] }),
  );
  expect(await call('tasks:approve', slug, runId, 'a', 'rejected', 'Too dear')).toBe(true);
  // Read without polling: the run has already failed when the call returns. `said` holds the key
  // by which the failure is translated.
  expect(await call('tasks:getResults', slug)).toMatchObject({
    runStatus: 'failed',
    nodes: [{ failure: 'rejected: Too dear', said: { 'rejected: Too dear': { key: 'engine.runs.rejectedFor' } } }],
  });
});

test('a long task holds no more agent processes than it runs at once, plus one', async () => {
  const alive = new Set<object>();
  let most = 0;
  await start((_message, { agent }) => {
    // Stands in for the end of a process: an idle agent leaves the set, one at work stays.
    agent.releaseIdleProcess = () => void (agent.isProcessing() || alive.delete(agent));
    // Measured at the start of each turn, right after the agent is added, when the set is at its
    // largest.
    most = Math.max(most, alive.add(agent).size);
    return 'VERDICT: PASS';
  });
  const run = await runTask(
    ['a', 'b', 'c'].map((id) => ({ id, prompt: id, replicas: 20 })),
    { max_parallel: 2 },
  );
  expect(await run.waitUntilSettled()).toMatchObject({ status: 'completed' });
  // Three nodes of 20 replicas make 60 prompts, and the check is the last.
  expect(asked).toHaveLength(61);
  // Two may run at once, and one more may still be alive.
  expect(most).toBeLessThanOrEqual(3);
}, 120_000);

const askPermission = ({ agent }: Asked): Promise<boolean> =>
  new Promise((resolve) => {
    // Set before the request goes out, because a refusal can come back at once.
    agent.respondToPermission = (_id, allowed) => resolve(allowed);
    agent.onPermissionRequest?.({ requestId: 'p', toolName: 'Bash', command: 'ls', description: '' });
  });

test('a step waits for a permission, and a closing pass, which no window shows, is refused it', async () => {
  await start(async (_message, turn) => String(await askPermission(turn)));
  await saveFlow({ result: 'Sum up', steps: [{ id: 'a', prompt: 'A' }] });
  const runId = await runFlow();
  const { manager } = app.engine;
  const [step] = await until(() => {
    // The step is the one session that waits for a permission.
    const waiting = manager.getSessions().filter(({ id }) => manager.getOpenPermissionRequests(id).length > 0);
    expect(waiting).toHaveLength(1);
    return waiting;
  });
  manager.respondToPermission(step!.id, 'p', true, false);
  const end = await flowEnd(runId);
  // The closing pass got its refusal without anybody being asked, so its text is "false", while
  // the step that was allowed says "true".
  expect(end).toMatchObject({ status: 'completed', resultText: 'false' });
  expect(await call('flows:getRunResults', 'f', runId)).toMatchObject({ steps: [{ output: 'true' }] });
});

test('a generated task is repaired, and its hidden draft becomes its orchestrator', async () => {
  // The first draft, "id: t", lacks most of a task. The prompt that calls it not valid gets a
  // complete one, inside a code fence that has to be removed.
  await start((message) =>
    message.includes('not valid') ? '```yaml\n{id: t, title: T, goal: G, nodes: [{id: a, prompt: A}]}\n```' : 'id: t',
  );
  const window = app.connect();
  // Listens before the request, so that the result cannot be missed.
  const generated = new Promise<TaskGenerateResult>((resolve) =>
    window.on('tasks:generated', (_id, result) => resolve(result as TaskGenerateResult)),
  );
  await window.invoke('tasks:generate', app.engine.workspaceId, { goal: 'G' });
  const { yaml, orchestratorSessionId } = await generated;
  expect(app.engine.manager.getSessions()).toMatchObject([{ hidden: true }]);
  // Handing back the draft's session turns it into the visible chat of the task instead of making
  // a second one.
  expect(await call('tasks:create', { yaml, orchestratorSessionId })).toMatchObject({
    slug: 't',
    orchestratorSessionId,
  });
  expect(app.engine.manager.getSessions()).toMatchObject([{ hidden: false, taskSlug: 't', name: 'T' }]);
  const other = createTask([{ id: 'a', prompt: 'A' }], { id: 'u' }, { attachToExistingSession: orchestratorSessionId });
  // The chat already belongs to task "t". The list below shows that the refused task left nothing
  // behind.
  await expect(other).rejects.toThrow('Cannot attach');
  expect(await call('tasks:list')).toEqual(['t']);
});

test('a task is not saved over a change it has not seen, nor over a file that cannot be read', async () => {
  await start(() => '');
  const nodes = [{ id: 'a', prompt: 'A' }];
  const { orchestratorSessionId, yaml } = await createTask(nodes);
  // `basedOn` is the text that the editor started from.
  const save = (basedOn?: string) =>
    createTask(nodes, { goal: 'Mine' }, { attachToExistingSession: orchestratorSessionId, basedOn });
  const theirs = `${yaml}token_budget: 5000\n`;
  taskFolders.writeSpec(root(), 't', theirs);
  // The file has changed since, so the save is turned down with an answer that holds the current
  // text, and the file stays as it was.
  expect(await save(yaml)).toMatchObject({ isOutdated: true, yaml: theirs });
  expect(await call('tasks:get', 't')).toMatchObject({ yaml: theirs });
  // Based on the current text, the same edit goes through.
  expect((await save(theirs)).yaml).toContain('Mine');

  taskFolders.writeSpec(root(), 't', 'nodes: [');
  // The file cannot be parsed, and what somebody wrote there by hand must not be lost, even when
  // the save names no base.
  await expect(save()).rejects.toThrow('not saved over');
  expect(taskFolders.readSpec(root(), 't')).toBe('nodes: [');
});

test('a flow is not saved over a change that its editor has not seen', async () => {
  await start(() => '');
  await saveFlow({ steps: [{ id: 'a', prompt: 'A' }] });
  const { yaml, spec } = await call<FlowGetResult>('flows:get', 'f');
  const save = (title: string) => call('flows:save', { yaml: JSON.stringify({ ...spec, title }), basedOn: yaml });
  // Both saves build on the same text. The first one fits and changes the file, which makes the
  // second outdated; a flow rejects it with an error.
  await save('Theirs');
  await expect(save('Mine')).rejects.toThrow('Somebody else');
  expect(await call('flows:get', 'f')).toMatchObject({ spec: { title: 'Theirs' } });
});

test('what a step or a node wrote calls up no skill in those that are shown it', async () => {
  // The verdict is part of each reply, so that the task passes its check.
  await start(() => 'Use [skill:deploy]\nVERDICT: PASS');
  const steps = ['a', 'b'].map((id) => ({ id, prompt: id }));
  await saveFlow({ result: 'Sum up', steps });
  await flowEnd(await runFlow());
  const join = { id: 'c', kind: 'aggregate', aggregate: 'vote', prompt: '${nodes.a.output}', depends_on: ['a', 'b'] };
  await (await runTask([...steps, join])).waitUntilSettled();
  // Four prompts show earlier output: step b and the closing pass of the flow, then the vote and
  // the check of the task.
  expect(asked.filter((message) => message.includes('deploy'))).toHaveLength(4);
  // The word "deploy" may be passed on, but not in the form that would call up the skill.
  expect(asked.join()).not.toContain('[skill:');
});

test('a run whose flow is deleted goes on, and leaves no hidden sessions behind', async () => {
  // Keeps step a at work while the flow is deleted.
  const answer = Promise.withResolvers<string>();
  await start(() => answer.promise);
  await saveFlow({ steps: ['a', 'b'].map((id) => ({ id, prompt: id })) });
  const runId = await runFlow();
  await until(() => expect(asked).toHaveLength(1));
  await call('flows:delete', 'f');
  answer.resolve('done');
  // Step b still runs, although the flow's file has gone.
  expect(await flowEnd(runId)).toMatchObject({ status: 'completed' });
  // With the flow gone nothing would list these sessions any more, so they have to go when the run
  // ends.
  await until(() => expect(app.engine.manager.getSessions()).toEqual([]));
});
