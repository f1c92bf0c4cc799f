/*
 * Checks the limit on answer options from both sides: 5000 must give an error without reaching the
 * callback, and 3 must reach it.
 */
import { expect, it, vi } from 'vitest';
import type { SessionToolContext } from '../types.ts';
import { handleAskUser } from './plans-and-questions.ts';

it('puts no question with thousands of options to the user', async () => {
  const onQuestionAsked = vi.fn();
  const context = { sessionId: 'a', callbacks: { onQuestionAsked } } as unknown as SessionToolContext;
  const ask = (count: number) =>
    handleAskUser(context, { question: 'Which?', options: Array.from({ length: count }, (_, index) => `${index}`) });
  expect((await ask(5000)).isError).toBe(true);
  // Has to come before the small request, because the mock keeps count over both.
  expect(onQuestionAsked).not.toHaveBeenCalled();
  await ask(3);
  expect(onQuestionAsked).toHaveBeenCalledOnce();
});
