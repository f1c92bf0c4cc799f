/*
 * Checks how totalRuns groups, sums, titles and orders runs on the sample canvas.
 */
import { expect, it } from 'vitest';
import { sampleCanvas } from '../../state/canvas-fixture.ts';
import { totalRuns } from './run-totals.ts';

it('adds up the runs of each chat, of blocks that stand alone, and of those that have gone', () => {
  const run = (blockId: string, costUsd?: number) => ({
    blockId,
    prompt: `Once ${blockId}`,
    startedAt: 0,
    ms: 10,
    outcome: 'done' as const,
    costUsd,
    toolCostUsd: 1,
  });
  // Blocks a and b share a chat: 3 + 4 + 1 makes 8, as the third run has only its tool cost. That
  // run is of a, hence its blockId.
  const runs = [run('a', 2), run('b', 3), run('a'), run('c', 1), run('gone')];
  expect(totalRuns(runs, sampleCanvas())).toEqual([
    { id: 'chat', title: 'a', runs: 3, ms: 30, cost: 8, blockId: 'a' },
    { id: 'c', title: 'c', runs: 1, ms: 10, cost: 2, blockId: 'c' },
    { id: 'gone', title: 'Once gone', runs: 1, ms: 10, cost: 1, blockId: undefined },
  ]);
});
