import { expect, it } from 'vitest';
import { getLeftShare } from './PanelResizeSash.tsx';

it.each([
  [600, 600, 0, 0.5],
  [600, 600, 100, 700 / 1200],
  [600, 600, -400, 440 / 1200],
  [600, 600, 400, 760 / 1200],
  // No room for both: the right one keeps its width.
  [400, 400, -50, 360 / 800],
])('panels of %i and %i px, moved by %i', (left, right, delta, expected) =>
  expect(getLeftShare(left, right, delta)).toBeCloseTo(expected),
);
