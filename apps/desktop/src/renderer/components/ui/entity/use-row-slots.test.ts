import { expect, test } from 'vitest';
import { assignSlots } from './use-row-slots.ts';

const before = new Map([
  ['a', 'x'],
  ['b', 'y'],
  ['c', 'z'],
]);

test.each([
  ['a jump hands the elements on, but for that of the row that stays', ['a', 'm', 'n'], true, ['x', 'y', 'z']],
  ['a short scroll hands on none', ['b', 'c', 'd'], true, ['y', 'z', 'd']],
  ['other content gets new elements', ['m', 'n'], false, ['m', 'n']],
])('%s', (_name, keys, mayReuse, slots) => {
  expect([...assignSlots(before, keys, mayReuse).values()]).toEqual(slots);
});

test('a row that comes back does not share the element that it once had', () => {
  expect(new Set(assignSlots(before, ['x', 'a', 'b'], true).values()).size).toBe(3);
});
