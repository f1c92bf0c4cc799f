import type { Turn } from '@velto/ui';
import { expect, test } from 'vitest';
import { countFromSameStart } from './use-turn-window.ts';

const turns = (ids: string): Turn[] =>
  ids.split('').map((id) => ({ type: 'user', message: { id, role: 'user', content: id, timestamp: 0 } }));

test.each([
  ['a new turn pushes no old one out', 'abcd', 'abcde', 3],
  ['nor does one that comes in above a waiting message', 'abcq', 'abcdq', 3],
  ['older turns that were loaded are not drawn', 'cd', 'abcd', 2],
  ['the first turns of a chat', '', 'abcd', 2],
])('%s', (_name, before, after, count) => {
  expect(countFromSameStart(turns(before), turns(after), 2)).toBe(count);
});
