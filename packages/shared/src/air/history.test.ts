/*
 * Checks that an undo takes back one remembered edit from a canvas that has changed since, and
 * that the redo yields exactly the canvas from before the undo.
 */
import { expect, test } from 'vitest';
import { emptyHistory, remember, stepBack, stepForward } from './history.ts';
import type { AirBlock, AirCanvas } from './types.ts';

const block = (id: string, fields: Partial<AirBlock> = {}): AirBlock => ({
  id,
  x: 0,
  y: 0,
  prompt: id,
  enabled: true,
  status: 'idle',
  createdAt: 1,
  ...fields,
});
const canvas = (...blocks: AirBlock[]): AirCanvas => {
  const groups = [{ id: 'chat', x: 0, y: 0, createdAt: 0, blockIds: blocks.map(({ id }) => id) }];
  return { version: 1, id: 'c', edges: [], updatedAt: 1, blocks, groups };
};

// Blocks here have `createdAt` 1, so `ranAt` 2 is an answer of the block's own, while `ranAt` 0 is
// older than the block and marks a copy.
test.each([
  ['an answered message goes to the bin', { status: 'done', ranAt: 2 }, ['first', 'next']],
  ['one without an answer goes', {}, ['first']],
  ['a copy of an answered one goes', { status: 'done', ranAt: 0 }, ['first']],
] as const)('%s with an undo, and a redo brings it back to its place', (_, fields, left) => {
  const before = canvas(block('first'));
  const history = remember(emptyHistory(), { before, after: canvas(block('first'), block('next')) }, 9);
  const now = canvas(block('first'), block('next', fields));
  const undone = stepBack(history, now)!;
  expect(undone.canvas.blocks.map(({ id }) => id)).toEqual(left);
  // An answered message is still in the list, with `deletedAt` set, so it is left out of the
  // comparison.
  expect(undone.canvas.blocks.filter(({ deletedAt }) => !deletedAt)).toEqual(before.blocks);
  expect(undone.canvas.groups).toEqual(before.groups);
  expect(stepForward(undone.history, undone.canvas)!.canvas).toEqual(now);
});
