import { expect, it } from 'vitest';
import { converse } from '../lib/claude-conversation.ts';

it('keeps one conversation through tools, steering, stops, changes of mode and a restart', async () => {
  expect(await converse(8, 1)).toHaveLength(2);
  // Each stop starts the executable again, which takes its time on a busy machine.
});
