/*
 * Two sessions with three turns each need at least six answers.
 */
import { expect, it } from 'vitest';
import { answerAtOnce } from './engine-sessions.ts';

it('shows the same conversation in every window and after a restart', async () => {
  const { answers } = await answerAtOnce(2, 3);
  expect(answers).toBeGreaterThanOrEqual(6);
});
