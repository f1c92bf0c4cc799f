import { vi } from 'vitest';

/** Waits until the check passes. Gives up before a unit test does, so that the check's own failure is what is shown. */
export const eventually = <T>(check: () => T | Promise<T>, timeout?: number): Promise<T> => vi.waitFor(check, timeout);

/** The same for what needs a whole engine or other programs, on a machine that may be busy. */
export const until = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: 40_000, interval: 10 });

/** For an act that is ignored while it comes too soon: does it again now and then, until the check passes. */
export const insist = <T>(act: () => unknown, check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(async () => (await act(), check()), { timeout: 40_000, interval: 500 });
