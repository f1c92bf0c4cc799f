import { vi } from 'vitest';

/** Waits until the check passes. Gives up before a unit test does, so that the check's own failure is what is shown. */
export const eventually = <T>(check: () => T | Promise<T>, timeout?: number): Promise<T> => vi.waitFor(check, timeout);

/** The same for what needs a whole engine or other programs, on a machine that may be busy. */
export const until = <T>(check: () => T | Promise<T>): Promise<T> =>
  vi.waitFor(check, { timeout: 40_000, interval: 10 });
