/*
 * Feeds snapshots of task and flow runs to the registry's handlers and compares every text the
 * paired chat was sent. Because whole lists are compared, a repeated notice fails a test just as a
 * missing one does.
 */
import type { FlowRunSnapshotDto } from '@velto/shared/protocol/flows';
import type { TaskRunSnapshotDto } from '@velto/shared/protocol/tasks';
import { expect, it, vi } from 'vitest';
import { TestMessaging } from '../gateway-fixture.ts';

async function pairedWithTask() {
  const test = new TestMessaging();
  const chat = await test.paired();
  // `step` overrides fields of the only node and `more` those of the run, so a call names just
  // what differs from r1 with its step at work.
  const tell = async (status: string, step: object = {}, more: object = {}) => {
    const nodes = [{ id: 'a', state: 'running', sessionId: 'step', attempt: 1, ...step }];
    const run = { slug: 't', runId: 'r1', orchestratorSessionId: 's1', tokensUsed: 9, status, nodes, ...more };
    test.registry.runsOf('w')!.onTaskRun(run as TaskRunSnapshotDto);
    await vi.advanceTimersByTimeAsync(0);
  };
  return { test, chat, tell };
}

it('tells the chat of a task once of each thing that its run waits for, and how it ends', async () => {
  const { test, chat, tell } = await pairedWithTask();
  await tell('running');
  // Needs the snapshot before it, which ties the session "step" to its caller s1.
  await test.emit('question_request', { message: { id: 'q' } as never }, 'step');
  await tell('paused', { awaitingApproval: true });
  // Only the token count differs, which is the same news and adds no text.
  await tell('paused', { awaitingApproval: true }, { tokensUsed: 10 });
  // 9 tokens used against a budget of 5, with no approval awaited, gives the notice about the
  // limit.
  await tell('paused', { state: 'pending' }, { tokenBudget: 5 });
  await tell('completed', { state: 'done' });
  await tell('failed', { state: 'failed' }, { runId: 'r2' });
  expect(chat.texts().map((text) => text.slice(0, 30))).toEqual([
    '⏸ A step waits for your answer',
    '⏸ The task waits for your appr',
    '⏸ The task has used up its tok',
    '✅ The task is done.',
    '❌ The task has failed. Velto s',
  ]);
});

it('says only once that a run was stopped from the chat itself', async () => {
  const { chat, tell } = await pairedWithTask();
  await tell('running');
  await chat.write('/stop');
  await tell('stopped');
  // The silence after "/stop" covers r1 alone: r2 ends without a command from the chat, so its
  // stop is told.
  await tell('running', {}, { runId: 'r2' });
  await tell('stopped', {}, { runId: 'r2' });
  expect(chat.texts()).toEqual(['Stopped.', '⏹ The task was stopped.']);
});

it('tells of a crash whoever waited for a run, whose steps have sessions of their own', async () => {
  const { test, tell } = await pairedWithTask();
  // No event of s1 is emitted here, so the chat counts as waiting through this snapshot alone.
  await tell('running');
  const chat = await test.crash();
  await vi.advanceTimersByTimeAsync(1000);
  expect(chat.texts()).toEqual([expect.stringContaining('Velto was closed')]);
});

it('tells the caller of a flow that its budget is used up, which ends no run', async () => {
  const test = new TestMessaging();
  const chat = await test.paired();
  const run = { runId: 'r', slug: 'f', title: 'News', steps: [], invokedBy: { kind: 'session', id: 's1' } };
  // The running snapshot carries the failure too but tells nothing, and the second pause has the
  // same run id, so one text remains.
  for (const status of ['running', 'paused', 'paused'])
    test.registry.runsOf('w')!.onFlowRun({ ...run, status, failure: 'no tokens' } as unknown as FlowRunSnapshotDto);
  await vi.advanceTimersByTimeAsync(0);
  expect(chat.texts()).toEqual(['⏸ The flow "News" is paused: no tokens']);
});
