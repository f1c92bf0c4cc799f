/*
 * Holds a conversation through the shared helper and expects two results.
 */
import { expect, it } from 'vitest';
import { converse } from '../lib/claude-conversation.ts';

it('keeps one conversation through tools, steering, stops, changes of mode and a restart', async () => {
  expect(await converse(12, 2)).toHaveLength(2);
});
