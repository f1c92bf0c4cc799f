import { tmpdir } from 'node:os';
import { afterEach, expect, it, vi } from 'vitest';
import { ReopeningWatch } from './reopening-watch.ts';

afterEach(() => {
  vi.useRealTimers();
});

it('tries again when the folder that came back can not be watched yet', () => {
  vi.useFakeTimers();
  let lose = () => {};
  const open = vi.fn((onLost: () => void) => {
    lose = onLost;
    return () => {};
  });
  const onReplaced = vi.fn();
  const watch = new ReopeningWatch(tmpdir(), open, onReplaced);
  // Only the next opening throws. At 500 ms the folder exists but opening fails, so nothing is
  // reported; at 1000 ms the third opening succeeds and reports once.
  open.mockImplementationOnce(() => {
    throw new Error('EACCES');
  });
  lose();
  vi.advanceTimersByTime(500);
  expect(onReplaced).not.toHaveBeenCalled();
  vi.advanceTimersByTime(500);
  expect([open.mock.calls.length, onReplaced.mock.calls.length]).toEqual([3, 1]);
  watch.dispose();
});
