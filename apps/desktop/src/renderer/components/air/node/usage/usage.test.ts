/*
 * Checks the formatters at the values where a unit or the rounding changes, and the cost
 * arithmetic of usage.ts with small figures worked by hand. The cost cases go from one total split
 * in two, over running totals turned into costs per run, to the sum for a whole chat.
 */
import { expect, it } from 'vitest';
import { fmtCost, fmtElapsed, fmtMs, fmtTok } from './format.ts';
import { correctedCosts, nodeUsage, splitCost } from './usage.ts';

it('writes durations, tokens and amounts at the edges of their units', () => {
  expect([999, 1000, 9960, 59_000, 60_000, 119_600, 125_400].map(fmtMs).join()).toBe(
    '999ms,1.0s,10.0s,59s,1m,2m,2m 5s',
  );
  expect([999, 1450, 9999, 10_000, 999_999, 1_000_000].map(fmtTok).join()).toBe('999,1.5k,10.0k,10k,1000k,1.0M');
  // 1.005 rounds up to $1.01, an amount under a cent keeps four decimals, and a negative one is
  // written as $0.
  expect([1.005, 0.01, 0.0099, 0, -1].map(fmtCost).join()).toBe('$1.01,$0.01,$0.0099,$0,$0');
  expect([0, 59.9, 63, 4500].map(fmtElapsed).join()).toBe(',59s,1m 03s,75m 00s');
});

// Output weighs five times input: 1000 in and 200 out weigh the same, so 7 cents halve to 3.5,
// input rounds up to 4 and output gets the remaining 3.
it.each([
  [1000, 200, 0.07, { inputUsd: 0.04, outputUsd: 0.03 }],
  [3000, 100, 0.004, { inputUsd: 0.0034, outputUsd: 0.0006 }],
  [0, 0, 0.07, {}],
  [1000, 200, 0, {}],
])('splits the cost of %d tokens in and %d out', (inputTokens, outputTokens, costUsd, split) => {
  expect(splitCost({ inputTokens, outputTokens, costUsd })).toEqual(split);
});

it('counts the running totals of old records once', () => {
  const ran = (ranAt: number, costUsd: number, perRun = false) => ({
    id: String(ranAt),
    ranAt,
    usage: { ms: 1, inputTokens: 1, outputTokens: 1, costUsd, perRun, toolCostUsd: 0.5 },
  });
  // Out of order on purpose. By time, the totals 0.1, 0.25 and 0.24 give 0.1, 0.15 and 0, as a
  // falling total is held at zero; the perRun cost of 1 stays out of the running total.
  const blocks = [ran(4, 0.24), ran(1, 0.1), ran(2, 1, true), ran(3, 0.25)];
  expect([...correctedCosts(blocks).values()]).toEqual([0.1, 1, 0.15, 0]);
  expect(nodeUsage(blocks)).toMatchObject({ input: 4, cost: 3.25, toolCost: 2 });
  expect(nodeUsage([{ id: 'idle' }])).toBeUndefined();
  const unpriced = { ms: 1, inputTokens: 1, outputTokens: 1, costUsd: 0, perRun: true };
  expect(nodeUsage([{ id: 'unpriced', usage: unpriced }])).not.toHaveProperty('cost');
});
