import { afterEach, expect, it, vi } from 'vitest';
import { CHECK_TIME_MS, OutOfTimeError, withinTime } from './within-time.ts';

afterEach(() => vi.restoreAllMocks());

const forever = () => {
  for (;;);
};

it('tries again after pauses of the machine, which may count as time of the processor', () => {
  vi.spyOn(process, 'threadCpuUsage').mockReturnValue({ user: 1e9, system: 0 });
  let runs = 0;
  expect(withinTime(CHECK_TIME_MS, () => (++runs > 3 ? 'done' : forever()))).toBe('done');
});

it('cuts off what never ends', () => {
  expect(() => withinTime(CHECK_TIME_MS, forever)).toThrow(OutOfTimeError);
});
