/*
 * Tests how added edges are laid over a canvas, which edges count as a loop, and that the work
 * stays small for many edges. Blocks are single letters and an edge is a pair of them, so "ab"
 * runs from a to b.
 */
import { expect, test } from 'vitest';
import { emptyCanvas } from './canvas.ts';
import { applyCanvasChanges } from './changes.ts';
import { hasCycle } from './order.ts';
import type { AirBlock, AirCanvas, AirEdge } from './types.ts';

const edgesOf = (text: string): AirEdge[] =>
  text.split(' ').flatMap((pair) => (pair ? [{ from: pair[0]!, to: pair[1]! }] : []));
const canvasOf = (ids: string[], edges: AirEdge[]): AirCanvas => ({
  ...emptyCanvas(1),
  blocks: ids.map((id): AirBlock => ({ id, x: 0, y: 0, prompt: '', enabled: true, status: 'idle', createdAt: 1 })),
  edges,
});

// In the third row ca is dropped because it would close a → b → c → a, and dd because it feeds
// itself, while cd after them still gets in. In the fourth, x is no block.
test.each([
  ['', 'ab bc', 'ab bc'],
  ['ab bc', 'ca ad', 'ab bc ad'],
  ['ab', 'bc ca cd dd', 'ab bc cd'],
  ['ab', 'ax bc', 'ab bc'],
])('%j with %j laid over it is %j', (before, added, after) => {
  const canvas = canvasOf([...'abcd'], edgesOf(before));
  expect(applyCanvasChanges(canvas, { edges: { added: edgesOf(added), removed: [] } }).edges).toEqual(edgesOf(after));
});

// Two ways to reach c are not yet a loop.
test.each([
  ['ab bc ac', false],
  ['ab bc cb cd', true],
])('%j has a loop: %s', (edges, expected) => {
  expect(hasCycle(canvasOf([...'abcd'], edgesOf(edges)))).toBe(expected);
});

test('many connections at once are each looked at a few times, however many there are', () => {
  const ids = Array.from({ length: 300 }, (_, index) => `b${index}`);
  let looks = 0;
  const added = ids.slice(1).map((to, index) => ({
    get from() {
      looks++;
      return ids[index]!;
    },
    to,
  }));
  expect(applyCanvasChanges(canvasOf(ids, []), { edges: { added, removed: [] } }).edges).toHaveLength(299);
  // The limit is 6000 reads for 299 edges; comparing every edge with every other would take tens
  // of thousands.
  expect(looks).toBeLessThan(20 * ids.length);
});
