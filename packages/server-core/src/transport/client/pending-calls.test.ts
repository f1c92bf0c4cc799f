/*
 * Checks, on a fake clock, how a call's time limit behaves while a bulky call is still waiting.
 */
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { expect, it, onTestFinished, vi } from 'vitest';
import { PendingCalls } from './pending-calls.ts';

it('lets a small call wait behind a large one, and gives it its own time afterwards', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const calls = new PendingCalls();
  const failures: string[] = [];
  const note = ({ message }: Error) => void failures.push(message);
  calls.wait('large', C.file.WRITE, 300_000, true).catch(note);
  calls.wait('small', C.labels.CREATE, 30_000).catch(note);
  await vi.advanceTimersByTimeAsync(200_000);
  calls.settle({ id: 'large', type: 'response' });
  // The small call ran out at 30 s but was held up; settling the large one at 200 s restarts its
  // 30 s, so it fails at 230 s.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(failures).toEqual([]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(failures).toEqual(['Request timeout: labels:create (30000ms)']);
});
