/*
 * Runs isFollowing through a table of moves, each with the state before and the state expected
 * after. The cases pair reader and layout moves on both sides of the two distance limits.
 */
import { expect, test } from 'vitest';
import { isFollowing } from './follow-end.ts';

const READER = { isByReader: true };
const LAYOUT = { isByReader: false };

// The same 90 pixels decide differently by direction: downwards they are within 120 and following
// resumes, upwards they exceed 20 and it doesn't. With 731 hidden, the folding card keeps
// following only because the reader didn't cause the move.
test.each([
  ['the reader scrolls up', true, { by: -100, hiddenBelow: 100, ...READER }, false],
  ['a nudge that stays at the end', true, { by: -5, hiddenBelow: 5, ...READER }, true],
  [
    'a card folds, and the text has grown before the view tells of it',
    true,
    { by: -365, hiddenBelow: 731, ...LAYOUT },
    true,
  ],
  [
    'an input that shrinks moves the view of one who reads above',
    false,
    { by: -160, hiddenBelow: 300, ...LAYOUT },
    false,
  ],
  ['the end moved on while the view went there', true, { by: 700, hiddenBelow: 400, ...LAYOUT }, true],
  ['the reader comes down to an end that moves on', false, { by: 300, hiddenBelow: 90, ...READER }, true],
  ['the reader comes down half-way', false, { by: 300, hiddenBelow: 500, ...READER }, false],
  ['the reader goes on upwards near the end', false, { by: -40, hiddenBelow: 90, ...READER }, false],
])('%s', (_, before, move, after) => {
  expect(isFollowing(before, move)).toBe(after);
});
