/*
 * Checks that the places where a client can read of a run tell the same ID and status, whether it
 * is finished, running, stopped, failed, paused or cut off by a restart. Each test scripts the
 * model through a changeable `answer`, starts runs one after another and calls its own `agreeOn`,
 * which asks the server anew and compares the replies with the last push to two windows. The steps
 * build on each other, since task, session and flag carry over, so their order matters. After a
 * restart the windows must be connected again.
 */
import type { AutomationHistoryEntry } from '@velto/shared/protocol/automations';
import type { FlowRunHeadline, FlowRunSnapshotDto, FlowSummaryDto } from '@velto/shared/protocol/flows';
import type { TaskResultsDto, TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { until } from '@velto/test-kit/waiting';
import { expect, test } from 'vitest';
import { app, asked, call, createTask, hang, saveFlow, setUpRuns, start } from './runs-fixture.ts';

setUpRuns();

/** What two windows were told last on this channel. */
async function listenTwice<T>(channel: string, pick: (pushed: never) => T): Promise<() => (T | undefined)[]> {
  // One slot for each window, undefined until its first push. The getter returned below hands out
  // this same array, so a caller that keeps the getter sees later pushes too.
  const told: (T | undefined)[] = [undefined, undefined];
  for (const index of told.keys()) {
    const window = app.connect();
    window.on(channel, (_id, pushed) => (told[index] = pick(pushed as never)));
    await window.invoke('tasks:list', app.engine.workspaceId);
  }
  return () => told;
}

/**
 * Node states are compared as one string in this order. `never` is skipped once `a` has answered
 * "one", since its condition asks for x.
 */
const NODES = [
  { id: 'a', prompt: 'A', replicas: 2 },
  { id: 'join', kind: 'aggregate', depends_on: ['a'] },
  { id: 'never', prompt: 'N', depends_on: ['a'], when: '${nodes.a.output} == x' },
  { id: 'z', prompt: 'Z', depends_on: ['join'] },
];

test('all that tells of a task says what its run says, whatever becomes of that', async () => {
  let answer = (message: string): string | Promise<string> => (message === 'A' ? 'one' : 'VERDICT: PASS');
  await start((message, turn) => (answer(message) === 'hang' ? hang(turn) : answer(message)));
  let pushed = await listenTwice('tasks:runUpdated', (run: TaskRunSnapshotDto) => run);
  const { slug, orchestratorSessionId } = await createTask(NODES);
  const run = () => call<TaskRunSnapshotDto>('tasks:run', { slug, orchestratorSessionId });
  /** `states` are those of the nodes; a "?" waits for an approval. */
  const agreeOn = (status: string, states: string, { isPushed = true } = {}) =>
    until(async () => {
      const results = await call<TaskResultsDto>('tasks:getResults', slug);
      const [latest] = await call<TaskRunSnapshotDto[]>('tasks:getLatestRuns');
      const told = [results.run, latest, ...(isPushed ? pushed() : [])].map((one) => [
        one?.runId,
        one?.status,
        one?.nodes.map(({ state, awaitingApproval }) => (awaitingApproval ? '?' : state)).join(' '),
      ]);
      // The expected rows are made from `told`, so their number fits in both cases: four rows with
      // the two windows, two without. A window told nothing yet gives undefined fields, which
      // don't match until a push arrives.
      expect(told).toEqual(told.map(() => [results.runId, status, states]));
    });

  await run();
  await agreeOn('completed', 'done done skipped done');

  answer = (message) => (message === 'Z' ? 'hang' : 'one');
  const { runId } = await run();
  await agreeOn('running', 'done done skipped running');
  await call('tasks:stop', slug, runId);
  await agreeOn('stopped', 'done done skipped cancelled');

  answer = (message) => {
    if (message === 'A') throw new Error('The model is away');
    return 'one';
  };
  await run();
  // With `a` failed, the condition of `never` is not decided either, so it stays pending and isn't
  // skipped.
  await agreeOn('failed', 'failed pending pending pending');

  await createTask(
    NODES.map((node) => (node.id === 'z' ? { ...node, approval: true } : node)),
    {},
    { attachToExistingSession: orchestratorSessionId },
  );
  answer = (message) => (message === 'A' ? 'one' : 'VERDICT: PASS');
  await run();
  await agreeOn('paused', 'done done skipped ?');

  await app.close();
  await start(() => 'VERDICT: PASS');
  // The new windows have been told nothing yet, so the next comparison leaves pushes out until the
  // approval moves the run on.
  pushed = await listenTwice('tasks:runUpdated', (told: TaskRunSnapshotDto) => told);
  await agreeOn('interrupted', 'done done skipped ?', { isPushed: false });
  const waiting = await call<TaskResultsDto>('tasks:getResults', slug);
  await call('tasks:approve', slug, waiting.runId, 'z', 'approved');
  await agreeOn('completed', 'done done skipped done');
});

test('all that tells of a flow says what its run says, also the history of the automation that started it', async () => {
  let answer: string | Error = 'one';
  await start((_message, turn) => {
    if (answer instanceof Error) throw answer;
    return answer === 'hang' ? hang(turn) : answer;
  });
  let pushed = await listenTwice('flows:runUpdated', ({ snapshot }: { snapshot: FlowRunSnapshotDto }) => snapshot);
  await saveFlow({ steps: [{ id: 'a', prompt: 'A' }] });
  const { manager, workspaceId } = app.engine;
  await call('automations:create', 'FlagChange', { id: 'one', actions: [{ type: 'flow', flow: 'f' }] });
  await until(() => expect(manager.getWorkspaceAutomationSummary(workspaceId).automationCount).toBe(1));
  const chat = (await manager.createSession(workspaceId)).id;
  // Callers alternate true and false, since the automation waits for a change of the flag. Waiting
  // for one more question to the model shows that the new run has begun.
  const run = async (isFlagged: boolean) => {
    const before = asked.length;
    await (isFlagged ? manager.flagSession(chat) : manager.unflagSession(chat));
    await until(() => expect(asked).toHaveLength(before + 1));
  };
  const agreeOn = (status: string, { isPushed = true } = {}) =>
    until(async () => {
      const [{ lastRun }] = (await call<FlowSummaryDto[]>('flows:list')) as [FlowSummaryDto];
      const [listed] = await call<FlowRunHeadline[]>('flows:listRuns', 'f');
      const [entry] = await call<AutomationHistoryEntry[]>('automations:getHistory', 'one');
      // The history keeps the run's ID under `flow` and its status as `state`; this gives it the
      // shape of the others.
      const named = { runId: entry?.flow?.runId, status: entry?.state };
      const told = [listed, named, ...(isPushed ? pushed() : [])].map((one) => [one?.runId, one?.status]);
      expect(told).toEqual(told.map(() => [lastRun?.runId, status]));
      return entry;
    });

  await run(true);
  await agreeOn('completed');
  answer = new Error('The model is away');
  await run(false);
  // The entry stays `ok: true` though the flow failed; the failure is told under `flow`.
  expect(await agreeOn('failed')).toMatchObject({ ok: true, flow: { error: expect.stringContaining('away') } });
  answer = 'hang';
  await run(true);
  const { flow } = (await agreeOn('running'))!;
  await call('flows:stop', 'f', flow?.runId);
  await agreeOn('stopped');
  // `answer` is still "hang", so this run is in progress when the server closes. Its ID is kept to
  // resume it afterwards.
  await run(false);
  const cutOff = (await agreeOn('running'))!.flow?.runId;
  await app.close();
  answer = 'one';
  await start(() => 'one');
  pushed = await listenTwice('flows:runUpdated', ({ snapshot }: { snapshot: FlowRunSnapshotDto }) => snapshot);
  await agreeOn('interrupted', { isPushed: false });
  await call('flows:resume', 'f', cutOff);
  await agreeOn('completed');
});
