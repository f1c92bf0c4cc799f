/*
 * Checks that a conversation too long for one prompt keeps its end: the single completion call
 * must contain the last of fifty long messages.
 */
import { expect, it, vi } from 'vitest';
import { generateConversationSummary } from './conversation-summary.ts';

it('sums up a long conversation with what was said last', async () => {
  const messages = Array.from({ length: 50 }, (_, index) => ({
    type: 'user' as const,
    content: `Question ${index}. ${'x'.repeat(1000)}`,
  }));
  const complete = vi.fn(async () => 'SUMMARY');
  expect(await generateConversationSummary(messages, complete)).toBe('SUMMARY');
  expect(complete).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('Question 49.'));
});
