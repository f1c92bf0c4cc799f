const MAX_TIMER_MS = 2 ** 31 - 1;

/** A timer with a longer delay than this fires at once. */
export const capDelay = (ms: number): number => Math.min(ms, MAX_TIMER_MS);
