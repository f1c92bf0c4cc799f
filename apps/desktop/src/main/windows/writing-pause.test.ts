/*
 * Runs the wait for a pause in typing on fake timers and measures its length on the faked clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { writingPause } from './writing-pause.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// With [7, 12, 18, 18], 7 is read at once and the others a second apart; the equal pair ends the
// wait after 3.
it.each([
  ['who is in mid-sentence pauses', [7, 12, 18, 18], 3],
  ['who never pauses has had a while', Array.from({ length: 50 }, (_, count) => count + 1), 20],
  ['nobody has written yet', [0], 0],
])('a window comes to the front when %s', async (_, counts, seconds) => {
  const start = Date.now();
  const waiting = writingPause({ cdp: async () => ({ result: { value: counts.shift() } }) });
  await vi.runAllTimersAsync();
  await waiting;
  expect((Date.now() - start) / 1000).toBe(seconds);
});
