/*
 * Checks which elements rows inherit when the drawn keys, the content or the view change. The
 * table drives the hook through two drawings, and the last test calls `assignSlots` directly.
 */
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { assignSlots, useRowSlots } from './use-row-slots.ts';

/**
 * In the first drawing nothing can be inherited, so the slots are named after the rows: a, b, c.
 */
const first = { scrollKey: 'all', content: 'chats', keys: ['a', 'b', 'c'] };

test.each([
  ['a jump hands the elements on, but for that of the row that stays', { keys: ['a', 'm', 'n'] }, ['a', 'b', 'c']],
  ['a short scroll hands on none', { keys: ['b', 'c', 'd'] }, ['b', 'c', 'd']],
  ['other content gets new elements', { content: 'fewer', keys: ['m', 'n'] }, ['m', 'n']],
  [
    "another view takes all but the keyboard's",
    { scrollKey: 'flagged', content: 'fewer', keys: ['m', 'n', 'o'] },
    ['b', 'c', 'o'],
  ],
])('%s', (_name, change, slots) => {
  const { result, rerender, unmount } = renderHook(
    ({ scrollKey, content, keys }) => useRowSlots({ scrollKey, activeKey: 'a' }, content, keys, true),
    { initialProps: first },
  );
  rerender({ ...first, ...change });
  unmount();
  // For the jump only `a` stays, which frees b and c for `m` and `n`. In the other view `a` is
  // active and withheld, so `o` needs a slot of its own.
  expect([...result.current.values()]).toEqual(slots);
});

test('a row that comes back does not share the element that it once had', () => {
  const before = new Map([
    ['a', 'x'],
    ['b', 'y'],
  ]);
  // Slot x still belongs to row `a`, so the new row `x` gets the name with a space added.
  expect(new Set(assignSlots(before, ['x', 'a', 'b'], true).values()).size).toBe(3);
});
