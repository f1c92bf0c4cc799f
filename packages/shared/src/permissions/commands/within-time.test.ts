/*
 * Tests withinTime with a loop that only the timeout can end.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { CHECK_TIME_MS, OutOfTimeError, withinTime } from './within-time.ts';

afterEach(() => vi.restoreAllMocks());

const forever = () => {
  for (;;);
};

it('tries again after a pause of the machine, which may count as time of the processor', () => {
  const usage = vi.spyOn(process, 'threadCpuUsage');
  // The first try seems to use 1e9 microseconds but counts only for its timeout, 40 / 4 = 10 ms.
  // That is below the limit of 120, so a second try follows.
  for (const user of [0, 1e9]) usage.mockReturnValueOnce({ user, system: 0 });
  let runs = 0;
  expect(withinTime(CHECK_TIME_MS, () => (++runs > 1 ? 'done' : forever()))).toBe('done');
});

it('cuts off what never ends', () => {
  expect(() => withinTime(CHECK_TIME_MS, forever)).toThrow(OutOfTimeError);
});
