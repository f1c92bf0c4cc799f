/*
 * Checks margins and fades of stacked badges for rows from roomy to far too narrow.
 */
import { expect, it } from 'vitest';
import { stackBadges } from './badge-stack.ts';

it.each([
  [[50, 50, 50], 166, [0, 8, 8]],
  [[50, 50, 50], 160, [0, 5, 5]],
  [[100, 60, 80], 200, [0, -20, -20]],
  [[120, 40, 80], 150, [0, -55, -35]],
  [[100, 100, 100], 50, [0, -80, -80]],
  [[300], 50, [0]],
])('fits %j into %d pixels', (widths, room, margins) => {
  expect(stackBadges(widths, room).map(({ marginLeft }) => marginLeft)).toEqual(margins);
});

it('fades all but the last badge', () => {
  // Both margins are -20 here, so alpha is 1 - 0.66 * 24 / 36 = 0.56.
  const fade = { alpha: expect.closeTo(0.56), start: 36, end: 0 };
  expect(stackBadges([100, 60, 80], 200).map((badge) => badge.fade)).toEqual([fade, fade, undefined]);
});
