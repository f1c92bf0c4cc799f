/*
 * Checks that the buttons of pending senders are drawn anew whenever rows shift, so that a click
 * meant for one sender can't land on another who has just moved under the pointer.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { PendingSendersList } from './PendingSendersList.tsx';

afterEach(cleanup);

const [ann, eve] = ['ann', 'eve'].map((userId) => ({
  platform: 'telegram' as const,
  userId,
  lastAttemptAt: 0,
  attemptCount: 1,
}));

it.each([
  ['a stranger writes again and comes first', [eve!, ann!]],
  ['an answer takes a row away', [eve!]],
])('takes no early click where %s', (_, next) => {
  const list = (pending: (typeof next)[number][]) => (
    <PendingSendersList pending={pending} onAllow={() => {}} onIgnore={() => {}} />
  );
  const { container, rerender } = render(list([ann!, eve!]));
  // Only what is drawn anew ignores the pointer for a moment.
  const before = new Set(container.querySelectorAll('.no-hasty-clicks'));
  rerender(list(next));
  const after = [...container.querySelectorAll('.no-hasty-clicks')];
  // The count shows that each row left has its buttons; the false shows that none of those
  // elements was there before the change.
  expect([after.length, after.some((buttons) => before.has(buttons))]).toEqual([next.length, false]);
});
