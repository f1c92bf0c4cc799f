import { expect, it, vi } from 'vitest';
import { FirstFew } from './first-few.ts';

it('asks once after the first few, and holds to a no for a while', async () => {
  const pages = new FirstFew();
  const ask = vi.fn(async () => true);
  const open = (count: number, now: number) => Promise.all(Array.from({ length: count }, () => pages.allows(ask, now)));
  expect(await open(5, 0)).toEqual([true, true, true, true, false]);
  expect(ask).toHaveBeenCalledTimes(1);
  ask.mockResolvedValue(false);
  expect(await open(4, 1)).toEqual([true, true, false, false]);
  expect(await open(2, 2)).toEqual([false, false]);
  expect(ask).toHaveBeenCalledTimes(2);
  expect(await open(1, 11 * 60_000)).toEqual([true]);
});
