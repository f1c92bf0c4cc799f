/*
 * Leaves the work to cutTwoWindows and checks just the totals it returns.
 */
import { expect, test } from 'vitest';
import { cutTwoWindows } from '../../../scripts/trials/window-cuts.ts';

test('two windows show what is on disk after their line to a second server was cut in mid-answer', async () => {
  expect(await cutTwoWindows(2)).toEqual({ chats: 3, answers: 2 });
});
