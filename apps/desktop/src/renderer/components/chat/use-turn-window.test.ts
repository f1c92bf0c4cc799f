/*
 * Checks the two pure functions behind the window of drawn turns, without rendering anything: how
 * many turns stay drawn when the list changes, and which ones count as passed on the way to an old
 * turn.
 */
import type { Turn } from '@velto/ui';
import { expect, test } from 'vitest';
import { countFromSameStart, passTurns } from './use-turn-window.ts';

const turns = (ids: Iterable<string>): Turn[] =>
  Array.from(ids, (id) => ({ type: 'user', message: { id, role: 'user', content: id, timestamp: 0 } }));

// In the second case the two drawn turns start at c, which stands at index 2 of the five new ones,
// so 5 - 2 = 3 are drawn.
test.each([
  ['a new turn pushes no old one out', 'abcd', 'abcde', 3],
  ['nor does one that comes in above a waiting message', 'abcq', 'abcdq', 3],
  ['older turns that were loaded are not drawn', 'cd', 'abcd', 2],
  ['the first turns of a chat', '', 'abcd', 2],
])('%s', (_name, before, after, count) => {
  expect(countFromSameStart(turns(before), turns(after), 2)).toBe(count);
});

// Towards 45 the way starts five turns above, at 40, and has 10 turns up to 50, too few to be
// noted. Towards 0 it has 990.
test.each([
  ['a near one is drawn with all on the way', 50, 45, 0, 0],
  ['on the way to the oldest only those around it are', 990, 0, 990, 5],
  ['nothing changes for one that is drawn', 0, 500, 0, 0],
])('of the turns towards an old one: %s', (_name, firstDrawn, index, inTurn, atOnce) => {
  const chat = turns(Array.from({ length: 1000 }, (_, id) => `${id}`));
  const none = { inTurn: new Set<string>(), wanted: new Set<string>() };
  const passed = passTurns(none, chat, firstDrawn, index);
  expect([passed.inTurn.size, [...passed.wanted].filter((key) => passed.inTurn.has(key)).length]).toEqual([
    inTurn,
    atOnce,
  ]);
});
