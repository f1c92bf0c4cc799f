/*
 * Checks the texts that the flow handlers answer with when there is nothing to show or a run goes
 * wrong. Each row pairs a call with the pattern that its only content entry must match.
 */
import { expect, it } from 'vitest';
import type { SessionToolContext } from '../types.ts';
import { handleGetFlowRun, handleListFlows, handleRunFlow } from './flows.ts';

/**
 * The slug decides the outcome: "broken" throws, and any other gives a result that is not ok and
 * carries a hint.
 */
const engine = {
  listFlows: async () => [],
  getFlowRun: async () => undefined,
  runFlow: async ({ slug }: { slug: string }) => {
    if (slug === 'broken') throw new Error('No disk');
    return { ok: false, hint: 'Call list_flows' };
  },
} as unknown as SessionToolContext;

it.each([
  [() => handleListFlows(engine, { search: 'x' }), /^No flows match "x"\.$/],
  [() => handleGetFlowRun(engine, { flow: 'f' }), /^\[ERROR\] Flow "f" has no runs yet\.$/],
  [() => handleRunFlow(engine, { flow: 'f' }), /^\[ERROR\] \{[^]*"hint": "Call list_flows"/],
  [() => handleRunFlow(engine, { flow: 'broken' }), /^\[ERROR\] Failed to run flow "broken": No disk$/],
  [() => handleRunFlow({} as SessionToolContext, { flow: 'f' }), /^\[ERROR\] run_flow is not available/],
])('tells an agent what became of its call %#', async (call, text) => {
  expect((await call()).content).toMatchObject([{ text: expect.stringMatching(text) }]);
});
